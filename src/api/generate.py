#!/usr/bin/env python3
"""Writes the exported classes: their headers for C++ and C, what runs in background tasks, and the C functions.

    generate.py SOURCE_FOLDER OUTPUT_FOLDER SYSTEM

A class whose implementation stands below windows/ belongs to that system alone.
"""

import re
import sys
import textwrap
from pathlib import Path

from description import Method, Property, Reader, decapitalize

WIDTH = 120

# ---- What the words for arguments and results stand for in C++ ---------------------------------------------------------

# {n} is the argument's name. `held`: what the wrapper takes out of it first; without it there is no call. `local`: a
# variable that lives as long as the call. `use`: what the implementation gets. `task`: how a task gives back argument
# {i}; a class's name stands for an object made of the task and {i}. A reference becomes a pointer in C, and is tested
# there.
ARGUMENTS = {
    'text': dict(type='const uint16_t* {n}', local='TextArg {n}_({n});', use='{n}_', task='TaskText'),
    'text-raw': dict(type='const uint16_t* {n}', use='{n}'),
    'bool': dict(type='bool {n}', use='{n}', task='task->getBoolArg({i})'),
    'int': dict(type='int {n}', use='{n}', task='task->getIntArg({i})'),
    'long': dict(type='int {n}', use='{n}', task='task->getIntArg({i})'),
    'uint32': dict(type='uint32_t {n}', use='{n}', task='task->getULongArg({i})'),
    'int64': dict(type='int64_t {n}', use='{n}'),
    'double': dict(type='double {n}', use='{n}'),
    'data': dict(type='const void* {n}, uint32_t {n}Size', local='BytesArg {n}_({n}, {n}Size);', use='{n}_'),
    'bytes-in': dict(type='ZvByteData& {n}', held='DataBuffer* {n}_ = {n}.getImpl()', use='*{n}_', task='TaskBytes'),
    'bytes-out': dict(type='ZvByteData& {n}', held='DataBuffer* {n}_ = {n}.getImpl()', use='*{n}_'),
    'text-out': dict(type='ZvString& {n}', held='XString* {n}_ = {n}.getImpl()', use='*{n}_'),
    'date-in-local': dict(type='const SYSTEMTIME& {n}', local='DateArg {n}_({n}, true);', use='{n}_'),
    'date-out-local': dict(type='SYSTEMTIME& {n}', local='DateOut {n}_({n});', use='{n}_'),
    'filetime-out': dict(type='FILETIME& {n}', local='FileTimeOut {n}_({n});', use='{n}_'),
    'date-in-raw': dict(type='const SYSTEMTIME& {n}', use='{n}'),
    'date-out-raw': dict(type='SYSTEMTIME& {n}', use='{n}'),
    'filetime-in-raw': dict(type='const FILETIME& {n}', use='{n}'),
    'filetime-out-raw': dict(type='FILETIME& {n}', use='{n}'),
    'tm-in-raw': dict(type='const struct tm& {n}', use='{n}'),
    'tm-out-raw': dict(type='struct tm& {n}', use='{n}'),
}

# The type, and the value that says "failed" or "no such object".
RESULTS = {
    'void': ('void', ''),
    'bool': ('bool', 'false'),
    'int': ('int', '-1'),
    'int64': ('int64_t', '-1'),
    'uint32': ('uint32_t', '0'),
    'double': ('double', '0'),
    'pointer': ('const unsigned char*', 'nullptr'),
}

# The events that C programs can handle, by adapter.
COMMON_EVENTS = ['AbortCheck', 'PercentDone', 'ProgressInfo', 'TaskIdCompleted', 'TextData']
MORE_EVENTS = {
    'DsoBaseProgressU': '',
    'DsoFtp2ProgressU': '''BeginDownloadFile BeginUploadFile DownloadRate EndDownloadFile EndUploadFile UploadRate
        VerifyDeleteDir VerifyDeleteFile VerifyDownloadDir VerifyUploadDir''',
    'DsoHttpProgressU': '''HttpBeginReceive HttpBeginSend HttpChunked HttpEndReceive HttpEndSend HttpRedirect ReceiveRate
        SendRate''',
    'DsoRadiZivProgressU': 'EmailReceived',
    'DsoSFtpProgressU': 'DownloadRate UploadRate',
    'DsoTarProgressU': 'NextTarFile',
    'DsoZipProgressU': '''AddFilesBegin AddFilesEnd DirToBeAdded FileAdded FileUnzipped FileZipped SkippedForUnzip
        ToBeAdded ToBeUnzipped ToBeZipped UnzipBegin UnzipEnd WriteZipBegin WriteZipEnd''',
}


def argument_forms(argument):
    cls = argument.exported_class
    if not cls:
        forms = ARGUMENTS[argument.kind]
    elif argument.nullable:
        forms = dict(type=f'{cls}* {{n}}', use=f'{{n}} ? implOf<{impl_of(cls)}>(*{{n}}) : nullptr')
    else:
        forms = dict(type=f'{cls}& {{n}}', held=f'{impl_of(cls)}* {{n}}_ = implOf<{impl_of(cls)}>({{n}})', use='*{n}_')
    return {form: text.replace('{n}', argument.name) for form, text in forms.items()}


def result_forms(type_):
    return RESULTS[type_] if type_ in RESULTS else (f'{type_}*', 'nullptr')


def impl_of(exported_class):
    return 'Cls' + exported_class[2:-1]


# ---- Layout ------------------------------------------------------------------------------------------------------------


def wrap(line, indent=''):
    """Breaks a declaration that is too long between two arguments."""
    lines = [indent + line]
    while len(lines[-1]) > WIDTH:
        at = lines[-1].rfind(', ', 0, WIDTH)
        column = lines[0].find('(') + 1
        if at <= column:
            break
        lines[-1:] = [lines[-1][:at + 1], ' ' * column + lines[-1][at + 2:]]
    return '\n'.join(lines) + '\n'


def doc_of(member):
    """What the description says, and at the end of its first sentence which number means failure, unless it is said."""
    text = ' '.join(member.doc)
    if isinstance(member, Property) or member.fails is None or re.search(rf'(?<![\w-]){member.fails}(?!\d)', text):
        return [text]
    return [re.sub(r'\.(?= [A-Z]|$)', f'; {member.fails} when it fails.', text, count=1)]


def comment(paragraph, indent=''):
    return ''.join(line + '\n' for line in textwrap.wrap(
        ' '.join(paragraph), WIDTH, initial_indent=indent + '// ', subsequent_indent=indent + '// '))


def class_comment(cls):
    """An empty line of the description begins a new paragraph."""
    paragraphs = '\n'.join(cls.doc).split('\n\n')
    return '//\n'.join(comment(p.split('\n')) for p in paragraphs)


def params(arguments):
    return ', '.join(argument_forms(a)['type'] for a in arguments)


def names(arguments):
    """To pass them on: the last word of each parameter."""
    return re.findall(r'\w+(?=,|$)', params(arguments))


# ---- Members in C++: for each a signature, as it stands in the header, and a body --------------------------------------


def signature(name, type_, parameters='', const=False):
    return type_, name, parameters, ' const' if const else ''


def property_functions(cls, p):
    impl = f'{cls.implementation}* impl = implOf<{cls.implementation}>(*this)'
    if 'frame' in p.flags:
        yield (signature('get_' + p.name, f'{p.type}*', '', True),
               f'return static_cast<{p.type}*>(attachedCallback());')
        yield signature('put_' + p.name, 'void', f'{p.type}* callback'), f'attachCallback(callback, {cls.event_kind});'
        return
    get, put = 'get_' + p.implementation, 'put_' + p.implementation
    value = 'newVal'
    if p.type == 'text':
        yield (signature('get_' + p.name, 'void', 'ZvString& str', True),
               f'{impl};\nXString* text = emptied(str);\nif (impl && text) impl->{get}(*text);')
        yield (signature(p.twin, 'const uint16_t*'),
               f'ZvString* slot = nextResult();\nif (slot) get_{p.name}(*slot);\nreturn resultText(*this, slot);')
        put_type, value = 'const uint16_t* newVal', 'TextArg(newVal)'
    elif p.type == 'bytes':
        yield (signature('get_' + p.name, 'void', 'ZvByteData& bytes', True),
               f'{impl};\nDataBuffer* data = bytes.getImpl();\nif (impl && data) impl->{get}(*data);')
        put_type, value = 'const ZvByteData& newVal', '*newVal.getImpl()'
    elif p.type == 'date':
        yield (signature('get_' + p.name, 'void', 'SYSTEMTIME& localTime', True),
               f'{impl};\nDateOut time(localTime);\nif (impl) impl->{get}(time);')
        put_type, value = 'const SYSTEMTIME& gmt', 'DateArg(gmt, false)'
    elif p.type in RESULTS:
        type_, null = result_forms(p.type)
        yield signature('get_' + p.name, type_, '', True), f'{impl};\nreturn impl ? impl->{get}() : {null};'
        put_type = f'{type_} newVal'
    else:
        raise SystemExit(f'{cls.name}: no rule for properties of type {p.type}')
    if p.writable:
        condition = ' && newVal.getImpl()' if p.type == 'bytes' else ''
        noted = f'const PropertyCall call(impl, "{p.name}");\n' if p.type in ('text', 'bytes') else ''
        yield (signature('put_' + p.name, 'void', put_type),
               f'{impl};\n{noted}if (impl{condition}) impl->{put}({value});')


def method_functions(cls, m):
    type_, null = result_forms(m.type)
    name = signature(m.name, type_, params(m.arguments))
    if 'frame' in m.flags:
        yield name, f'return {decapitalize(m.name)}(*this, {m.arguments[0].name}, {cls.class_id});'
        return

    yield name, method_body(cls, m, null)
    if m.output and m.output.kind == 'text-out':
        call = f'{m.name}({", ".join(names(m.inputs) + ["*slot"])})'
        fill = f'if (slot) {call};' if 'twin-always' in m.flags else f'if (slot && !{call}) return nullptr;'
        yield (signature(m.twin, 'const uint16_t*', params(m.inputs)),
               f'ZvString* slot = nextResult();\n{fill}\nreturn resultText(*this, slot);')
        if m.short_twin:
            yield (signature(m.short_twin, 'const uint16_t*', params(m.inputs)),
                   f'return {m.twin}({", ".join(names(m.inputs))});')
    if 'async' in m.flags:
        pushes = ''.join(f'task_.push({a.name});\n' for a in m.inputs)
        if 'stream' in m.options:
            stream = next((a.name for a in m.inputs if a.kind == 'ZvStreamU'), '*this')
            pushes += f'task_.useStream({stream}, ClsStream::k{m.options["stream"].capitalize()});\n'
        yield (signature(m.name + 'Async', 'ZvTaskU*', params(m.inputs)),
               f'TaskBuilder task_(*this);\n{pushes}return task_.finish({thunk_name(cls, m)}, "{m.name}Async");')


def method_body(cls, m, null):
    """Takes what it needs out of the arguments, makes one call, and notes how it went. Nothing leaves that is thrown."""
    forms = [argument_forms(a) for a in m.arguments]
    start = 'implOf' if m.success == 'untouched' else 'startCall'
    held = [f['held'] for f in forms if 'held' in f]
    taken = [h.split()[1] for h in held]
    succeeds = ', ' + (' && '.join(f'{name} != nullptr' for name in taken) or 'true') if m.success == 'true' else ''
    lines = ['const MemoryWatch memory;', *(h + ';' for h in held)]
    lines.append(f'{cls.implementation}* impl = {start}<{cls.implementation}>(*this{succeeds});')
    lines.append(f'if ({" || ".join("!" + name for name in ["impl"] + taken)}) return {null};'.replace(' ;', ';'))
    lines += [f['local'] for f in forms if 'local' in f]
    texts = [f['use'] for a, f in zip(m.arguments, forms) if a.kind == 'text']
    if texts:
        refuse = 'return refuseCall(*impl);' if null == 'false' else f'{{\n    refuseCall(*impl);\n    return {null};\n}}'
        lines.append(f'if (!areWhole({", ".join(texts)})) {refuse}'.replace(' ;', ';'))
    lines += [f'if (!isCharset(*impl, "{m.name}", {a.name}_)) return {null};'.replace(' ;', ';') for a in m.charsets]
    if m.flags & {'events', 'calls-back'}:
        lines.append('RefCountedObjectOwner kept(impl);')
    if 'events' in m.flags:
        lines.append('PevCallbackRouter events(*this);')

    use = [f['use'] for f in forms] + ['true'] * ('extra-true' in m.flags)
    use += ['events.ifAttached()'] * ('events' in m.flags)
    if m.tells:
        lines.append('bool ok = false;')
        use.append('&ok')
    call = f'impl->{m.implementation}({", ".join(use)})'
    if 'always-true' in m.flags:
        steps = [call, 'return true']
    elif m.type == 'void':
        steps = [call, 'endVoid(*impl, memory)']
    elif m.type not in RESULTS:
        wrap_it = 'wrapResult' if m.success == 'object' else 'wrapped'
        steps = [f'return {wrap_it}<{m.type}>({"*impl, memory, " * (m.success == "object")}{call})']
    elif m.tells:
        steps = [f'const auto result = {call}', 'endCall(*impl, memory, ok)', 'return result']
    elif m.success in ('set', 'nonneg'):
        steps = [f'return {"endCall" if m.success == "set" else "endCount"}(*impl, memory, {call})']
    else:
        steps = [f'return {call}']
    lines += ['try {', *(f'    {step};' for step in steps), '} catch (const std::exception& reason) {']
    lines += ['    endThrown(*impl, reason);', *[f'    return {null};'] * (m.type != 'void'), '}']
    return '\n'.join(lines)


# ---- What runs in a task -----------------------------------------------------------------------------------------------


def thunk_name(cls, m):
    return f'fn_{cls.thunks}_{m.name.lower()}'


def thunk(cls, m):
    lines = ['if (!isRunnable(caller, task)) return false;']
    use = []
    for i, a in enumerate(m.inputs):
        if a.exported_class:
            lines += [f'auto* arg{i} = static_cast<{impl_of(a.kind)}*>(task->getObjectArg({i}));',
                      f'if (!arg{i}) return false;']
            use.append(f'*arg{i}')
        elif ARGUMENTS[a.kind]['task'].startswith('Task'):
            lines.append(f'{ARGUMENTS[a.kind]["task"]} arg{i}(*task, {i});')
            use.append(f'arg{i}')
        else:
            use.append(ARGUMENTS[a.kind]['task'].replace('{i}', str(i)))
    texts = [f'arg{i}' for i, a in enumerate(m.inputs) if a.kind == 'text']
    if texts:
        lines.append(f'if (!areWhole({", ".join(texts)})) return false;')
    for a in m.charsets:
        lines += [f'if (!isCharset(*caller, "{m.name}", arg{m.inputs.index(a)})) {{',
                  '    task->setBoolStatusResult(false);', '    return true;', '}']
    if m.output:
        lines.append('XString out;' if m.output.kind == 'text-out' else 'DataBuffer out;')
        use.append('out')
    if 'events' in m.flags:
        use.append('task->getTaskProgressEvent()')
    if m.tells:
        lines.append('bool ok = false;')
        use.append('&ok')
    call = f'static_cast<{cls.implementation}*>(caller)->{m.implementation}({", ".join(use)})'
    if m.output:
        lines += [f'const bool ok = {call};',
                  f'task->{"setStringResult" if m.output.kind == "text-out" else "setBinaryResult"}(ok, out);']
    elif m.tells:
        setter = 'setULongStatusResult' if m.type == 'uint32' else 'setIntStatusResult'
        lines += [f'const auto result = {call};', f'task->{setter}(result, ok);']
    elif m.type == 'int':
        lines += [f'const int result = {call};', f'task->setIntStatusResult(result, result > {m.fails});']
    else:
        if m.type == 'bool':
            setter = 'setBoolStatusResult' if m.answers_success else 'setBoolResult'
        else:
            setter = 'setObjectResult'
        lines.append(f'task->{setter}({call});')
    lines.append('return true;')
    return function(f'static bool {thunk_name(cls, m)}(ClsBase* caller, ClsTask* task)', '\n'.join(lines),
                    'endThrown(*caller, reason);\nreturn false;')


# ---- C functions: for each a declaration and a body --------------------------------------------------------------------


def c_function(cls, name, result, call_name, arguments=(), null=None):
    """Tests the object and every reference, and calls the member."""
    type_, default_null = result
    tests, passed, declared = ['self'], [], [f'{cls}* self']
    for type_and_name in arguments:
        argument_type, _, argument_name = type_and_name.rpartition(' ')
        if argument_type.endswith('&'):
            declared.append(f'{argument_type[:-1]}* {argument_name}')
            tests.append(argument_name)
            passed.append('*' + argument_name)
        elif argument_type == 'bool':
            declared.append('ZvBool ' + argument_name)
            passed.append(argument_name + ' != 0')
        else:
            declared.append(type_and_name)
            passed.append(argument_name)
    call, condition = f'self->{call_name}({", ".join(passed)})', ' && '.join(tests)
    if type_ == 'void':
        body = f'if ({condition}) {call};'
    elif type_ == 'bool':
        type_, body = 'ZvBool', f'return {condition} && {call};'
    else:
        body = f'return {condition} ? {call} : {null or default_null};'
    return f'{type_} {cls}_{name}({", ".join(declared)})', body


def c_functions(cls, functions, member):
    """Those of a member, made from its functions in C++."""
    if 'no-c' in member.flags:
        return
    for (type_, name, parameters, _), _ in functions:
        if isinstance(member, Method) and name == member.short_twin:
            continue
        result = {t: (t, null) for t, null in RESULTS.values()}.get(type_, (type_, 'nullptr'))
        if 'c-void' in member.flags:
            result = RESULTS['void']
        c_name = member.c_twin if name == member.twin else name.replace('_', '', isinstance(member, Property))
        yield c_function(cls.name, c_name + 'W', result, name, [p for p in parameters.split(', ') if p],
                         member.options.get('c-null'))


TEXT, STRING, YES_NO, NOTHING = ('const uint16_t*', 'nullptr'), ['ZvString& out'], RESULTS['bool'], RESULTS['void']
# What ZvTypes.h says of them stands there once.
SUCCESS_FUNCTIONS = [
    ('getLastMethodSuccessW', YES_NO, 'get_LastMethodSuccess'),
    ('putLastMethodSuccessW', NOTHING, 'put_LastMethodSuccess', ['bool success'])]
LOG_FUNCTIONS = [
    ('getLastErrorTextW', NOTHING, 'LastErrorText', STRING), ('lastErrorTextW', TEXT, 'lastErrorText'),
    ('getLastErrorXmlW', NOTHING, 'LastErrorXml', STRING), ('lastErrorXmlW', TEXT, 'lastErrorXml'),
    ('getLastErrorHtmlW', NOTHING, 'LastErrorHtml', STRING), ('lastErrorHtmlW', TEXT, 'lastErrorHtml'),
    ('SaveLastErrorW', YES_NO, 'SaveLastError', ['const uint16_t* path']),
    ('getVerboseLoggingW', YES_NO, 'get_VerboseLogging'),
    ('putVerboseLoggingW', NOTHING, 'put_VerboseLogging', ['bool verbose']),
    ('getDebugLogFilePathW', NOTHING, 'get_DebugLogFilePath', STRING),
    ('debugLogFilePathW', TEXT, 'debugLogFilePath'),
    ('putDebugLogFilePathW', NOTHING, 'put_DebugLogFilePath', ['const uint16_t* path']),
    ('getVersionW', NOTHING, 'get_Version', STRING), ('versionW', TEXT, 'version')]


def life_functions(cls):
    """Creating, destroying and events."""
    name, adapter = cls.name, cls.adapter
    yield f'{name}* {name}_CreateW(void)', f'return {name}::createNew();'
    yield f'void {name}_DisposeW({name}* self)', 'delete self;'
    if not adapter:
        return
    yield (f'{name}* {name}_Create2W(ZvBool ownsEvents)',
           f'return withAdapter<{adapter}>({name}::createNew(ownsEvents != 0));')
    yield f'void {name}_setupReturnedObjCb({name}* self)', f'if (self) giveAdapter<{adapter}>(*self);'
    for event in sorted(COMMON_EVENTS + MORE_EVENTS[adapter].split()):
        yield (f'void {name}_setFn{event}W({name}* self, Zv{event}Fn fn)',
               f'auto* adapter = self ? adapterOf<{adapter}>(self->get_EventCallbackObject()) : nullptr;\n'
               f'if (adapter) adapter->setFunction(adapter->m_{decapitalize(event)}, fn);')


def common_functions(cls):
    return [c_function(cls.name, *f) for f in LOG_FUNCTIONS * (cls.common == 'all') + SUCCESS_FUNCTIONS]


# ---- Files -------------------------------------------------------------------------------------------------------------


def function(head, body, when_thrown=''):
    """With a last argument, for what the body lets through."""
    end = '}\n'
    if when_thrown:
        reason = ' reason' if 'reason' in when_thrown else ''
        end = f'}} catch (const std::exception&{reason}) {{\n{textwrap.indent(when_thrown, "    ")}\n}}\n'
    return wrap(head + (' try {' if when_thrown else ' {')) + textwrap.indent(body, '    ') + '\n' + end


def forward_declarations(cls, parts, text):
    """Of the classes whose names the text uses, in C or C++."""
    used = sorted(set(re.findall(r'\bZv\w+U\b|\bZvString\b|\bZvByteData\b', text)) - {cls.name, cls.base})
    return ''.join(f'{parts[0]}{name}{parts[1]};\n' for name in used)


class Writer:
    """The three files of one class."""

    def __init__(self, cls, headers):
        self.cls = cls
        self.headers = headers  # of all implementation classes, by name
        self.members = [(m, list((property_functions if isinstance(m, Property) else method_functions)(cls, m)))
                        for m in cls.members()]

    def header(self):
        cls = self.cls
        body = ''
        for title, kind in ('Properties', Property), ('Methods', Method):
            members = [(m, functions) for m, functions in self.members if isinstance(m, kind)]
            if members:
                body += f'\n    // ---- {title} ----\n'
            for m, functions in members:
                body += '\n' * bool(m.doc) + comment(doc_of(m), '    ')
                for (type_, name, parameters, const), _ in functions:
                    body += wrap(f'{type_} {name}({parameters}){const};', '    ')
        events = ''
        if cls.interface:
            events = (f'    // With true, the object destroys its callback object when it is destroyed itself.\n'
                      f'    explicit {cls.name}(bool ownsCallbackObject);\n'
                      f'    static {cls.name}* createNew(bool ownsCallbackObject);\n')
        date = '#include "zelvane/ZvDateTimeTypes.h"\n' if re.search(r'SYSTEMTIME|FILETIME', body) else ''
        time = '#include <ctime>\n\n' if 'struct tm' in body else ''
        return (f'#pragma once\n\n{time}{date}#include "zelvane/{cls.base}.h"\n\n'
                f'{forward_declarations(cls, ("class ", ""), body)}\n{class_comment(cls)}'
                f'class ZV_API {cls.name} : public {cls.base} {{\n  public:\n    {cls.name}();\n'
                f'    ~{cls.name}() override;\n'
                f'    // A new object for the caller to delete; null when memory is short.\n'
                f'    static {cls.name}* createNew();\n{events}{body}\n'
                f'    // For the library itself: takes over a reference on the implementation object.\n'
                f'    explicit {cls.name}(ClsBase& impl);\n}};\n')

    def c_groups(self):
        """Documentation and functions that stand together."""
        yield 'What every class has: see ZvTypes.h.', [*life_functions(self.cls), *common_functions(self.cls)]
        for m, functions in self.members:
            yield ' '.join(doc_of(m)), list(c_functions(self.cls, functions, m))

    def c_header(self):
        cls = self.cls
        body = ''
        for doc, functions in self.c_groups():
            if functions:
                body += '\n' * bool(doc) + comment([doc]) if doc else ''
                body += ''.join(wrap(f'ZV_API {head.replace("()", "(void)")};') for head, _ in functions)
        callbacks = '#include "zelvane/c/ZvCallbacks.h"\n' if cls.adapter else ''
        time = '#include <time.h>\n\n' if 'struct tm' in body else ''
        return (f'#pragma once\n\n{time}{callbacks}#include "zelvane/c/ZvTypes.h"\n\n{class_comment(cls)}\n'
                f'ZV_CLASS({cls.name});\n{forward_declarations(cls, ("ZV_CLASS(", ")"), body)}'
                f'\n#ifdef __cplusplus\nextern "C" {{\n#endif\n{body}\n#ifdef __cplusplus\n}}\n#endif\n')

    def source(self):
        cls, name = self.cls, self.cls.name
        owns, nulls = ', ownsCallbackObject', dict(RESULTS.values())
        text = function(f'{name}::{name}() : {cls.base}(created<{cls.implementation}>())', '')
        text += function(f'{name}::{name}(ClsBase& impl) : {cls.base}(&impl)', '')
        text += f'{name}::~{name}() = default;\n'
        text += f'{name}* {name}::createNew() {{ return new (std::nothrow) {name}; }}\n'
        if cls.interface:
            text += function(f'{name}::{name}(bool ownsCallbackObject) : '
                             f'{cls.base}(created<{cls.implementation}>(){owns})', '')
            text += (f'{name}* {name}::createNew(bool ownsCallbackObject) '
                     f'{{ return new (std::nothrow) {name}(ownsCallbackObject); }}\n')
        for m, functions in self.members:
            if 'async' in m.flags:
                text += '\n' + thunk(cls, m)
            for (type_, member, parameters, const), body in functions:
                lets_through = 'impl->' in body and 'try {' not in body
                text += '\n' + function(f'{type_} {name}::{member}({parameters}){const}', body,
                                        f'return {nulls.get(type_, "nullptr")};' if lets_through else '')
        for _, functions in self.c_groups():
            for head, body in functions:
                text += '\n' + function(head.replace('(void)', '()'), body)
        used = {name}.union(*(m.classes() for m in cls.members()))
        includes = {f'zelvane/{u}.h' for u in used} | {self.headers[impl_of(u)] for u in used}
        includes |= {f'zelvane/c/{name}.h', 'api/frame/Wrapper.h'}
        includes |= {'api/frame/CallbackAdapters.h'} if cls.adapter else set()
        includes |= {'zelvane/ZvTaskU.h'} if any('async' in m.flags for m in cls.members()) else set()
        return (f'// Generated from src/api/interface/{name}.api.\n\n' +
                ''.join(f'#include "{i}"\n' for i in sorted(includes)) + '\n' + text)


def offered(headers):
    """The C functions and the classes of public headers."""
    functions, classes = set(), set()
    for header in headers:
        text = header.read_text(encoding='utf-8')
        functions |= set(re.findall(r'^ZV_API [^(;]*?\b(\w+)\(', text, re.M))
        classes |= set(re.findall(r'^class ZV_API (\w+)', text, re.M))
    return functions, classes


def version_script(functions, classes):
    """For Linux: what the public headers offer, and nothing else."""
    names = sorted(functions)
    for c in sorted(classes):
        mangled = f'{len(c)}{c}'
        names += [f'_ZN{mangled}*', f'_ZNK{mangled}*', f'_ZTV{mangled}', f'_ZTI{mangled}', f'_ZTS{mangled}']
    return '{\n  global:\n' + ''.join(f'    {n};\n' for n in names) + '  local: *;\n};\n'


def module_definition(functions, left_out):
    """For Windows: C functions only, and not those of some classes."""
    return 'EXPORTS\n' + ''.join(f'    {f}\n' for f in sorted(functions) if f.partition('_')[0] not in left_out)


def write_if_changed(path, text):
    """Untouched files keep their time, so that only what changed is compiled again."""
    path.parent.mkdir(parents=True, exist_ok=True)
    if not path.exists() or path.read_text(encoding='utf-8') != text:
        path.write_text(text, encoding='utf-8')


def main(source, output, for_windows):
    interface = source / 'api/interface'
    headers = {h.stem: str(h.relative_to(source)) for h in source.rglob('Cls*.h')
               if for_windows or not h.is_relative_to(source / 'windows')}
    classes = [Reader(path).read() for path in sorted(interface.glob('*.api'))]

    files = {}
    for cls in classes:
        if cls.implementation not in headers:
            continue
        for members in cls.properties, cls.methods:
            members[:] = [m for m in members if for_windows or m.options.get('build') != 'windows']
        writer = Writer(cls, headers)
        files[f'include/zelvane/{cls.name}.h'] = writer.header()
        files[f'include/zelvane/c/{cls.name}.h'] = writer.c_header()
        files[f'source/{cls.name}.cpp'] = writer.source()

    for name, text in files.items():
        write_if_changed(output / name, text)
    for path in output.rglob('*.*'):
        if path.is_file() and str(path.relative_to(output)) not in {*files, 'exports.map', 'exports.def'}:
            path.unlink()
    functions, exported = offered([*(source.parent / 'include').rglob('*.h'), *(output / 'include').rglob('*.h')])
    if for_windows:
        left_out = {'ZvString'} | {c.name for c in classes if 'windows' not in c.c_builds}
        write_if_changed(output / 'exports.def', module_definition(functions, left_out))
    else:
        write_if_changed(output / 'exports.map', version_script(functions, exported))


if __name__ == '__main__':
    main(Path(sys.argv[1]).resolve(), Path(sys.argv[2]).resolve(), sys.argv[3] == 'Windows')
