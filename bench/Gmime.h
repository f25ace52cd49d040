#pragma once

#include <gmime/gmime.h>

#include <vector>

// Parses a message of two or more leaves and decodes them, which GMime does only when it is asked to. The bodies are
// kept as long as ours are. Takes the stream over.
inline bool gmimeDecodes(GMimeStream* stream) {
    const auto decode = [](GMimeObject*, GMimeObject* part, gpointer bodies) {
        if (!GMIME_IS_PART(part)) return;
        GMimeStream* const body = g_mime_stream_mem_new();
        g_mime_data_wrapper_write_to_stream(g_mime_part_get_content(GMIME_PART(part)), body);
        static_cast<std::vector<GMimeStream*>*>(bodies)->push_back(body);
    };
    GMimeParser* const parser = g_mime_parser_new_with_stream(stream);
    std::vector<GMimeStream*> bodies;
    if (GMimeMessage* const message = g_mime_parser_construct_message(parser, nullptr)) {
        g_mime_message_foreach(message, decode, &bodies);
        g_object_unref(message);
    }
    g_object_unref(parser);
    g_object_unref(stream);
    for (GMimeStream* body : bodies) g_object_unref(body);
    return bodies.size() >= 2;
}
