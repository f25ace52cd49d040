/*
 * Runs a whole stream through a model made for that one call, byte by byte, between a source and a
 * buffered output. Both directions build the model with the same parameters, loop until a negative
 * symbol or a failure, flush what there is and only then work out the result.
 */
#include "codec/ppmd/PpmdI1Platform.h"

#include <memory>
#include <new>

#include "codec/ppmd/PpmdI1Model.h"
#include "core/log/LogBase.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvIoParams.h"

// Null stands for parameters that start refuses as well as for a lack of memory. Note that start
// takes the method last.
static std::unique_ptr<PpmdI1Model> startModel(int method, int order, int sizeMb) {
    std::unique_ptr<PpmdI1Model> model(new (std::nothrow) PpmdI1Model);
    if (model && !model->start(order, sizeMb, method)) model.reset();
    return model;
}

static bool finish(bool ok, _zvIoParams& params, LogBase& log) {
    if (!ok && params.m_progressMonitor && params.m_progressMonitor->get_Aborted(log))
        log.LogError("Aborted by application callback.");
    return ok;
}

bool PpmdI1Platform::EncodeSourceToOutput(int method, int order, int sizeMb, _zvDataSource& source, _zvOutput& output,
                                          _zvIoParams& params, LogBase& log) {
    const std::unique_ptr<PpmdI1Model> model = startModel(method, order, sizeMb);
    if (!model) return false;
    PpmdInput in(source, params, log);
    BufferedOutput out;
    out.put_Output(&output);
    PpmdRangeEncoder coder;
    for (int symbol = 0; symbol >= 0;) {
        symbol = in.next();
        // The -1 at the end of the input is coded as well and becomes the end marker. After a
        // failed read it must not be, or the data would look complete.
        if (in.hasFailed() || !model->encode(symbol, coder, out, params, log)) break;
    }
    coder.finish(out, params, log);
    // flush comes first in the condition, so that it runs even when reading failed.
    return finish(out.flush(params, log) && !in.hasFailed() && !coder.isExhausted(), params, log);
}

bool PpmdI1Platform::DecodeSourceToOutput(int method, int order, int sizeMb, _zvDataSource& source, _zvOutput& output,
                                          _zvIoParams& params, LogBase& log) {
    const std::unique_ptr<PpmdI1Model> model = startModel(method, order, sizeMb);
    if (!model) return false;
    PpmdInput in(source, params, log);
    BufferedOutput out;
    out.put_Output(&output);
    PpmdRangeDecoder coder;
    int symbol = coder.begin(in) ? 0 : PpmdI1Model::kOutOfInput;
    while (symbol >= 0) {
        symbol = model->decode(coder, in);
        if (symbol >= 0 && !out.putChar(symbol, params, log)) break;
    }
    // A failed write leaves the loop with a symbol of 0 or more, so it isn't reported as data that
    // end early.
    const bool isCutOff = symbol == PpmdI1Model::kOutOfInput && coder.hasHadInput() && !in.hasFailed();
    if (isCutOff) log.LogError("The PPMd data end early.");
    return finish(out.flush(params, log) && !in.hasFailed() && !isCutOff, params, log);
}
