"""Reads interface/*.api, whose format is in the README there."""

import re
from dataclasses import dataclass, field

SUCCESS_WORDS = {'set', 'nonneg', 'object', 'true', 'cleared', 'untouched'}
FLAGS = {'events', 'async', 'calls-back', 'frame', 'extra-true', 'always-true', 'one-twin', 'twin-always', 'no-c', 'c-void',
         'any-charset'}
OPTIONS = {'impl', 'twin', 'c-null', 'build', 'stream', 'fails'}
NUMBERS = {'int', 'int64', 'uint32'}
RESERVED = set('''and asm auto bool break case catch char class compl const constexpr continue default delete do double else
    enum explicit export extern false float for friend goto if inline int long mutable namespace new not operator or
    private protected public register return self short signed sizeof static struct switch template this throw true try
    typedef typename union unsigned using virtual void volatile while xor'''.split())


def decapitalize(name):
    return name[0].lower() + name[1:]


@dataclass
class Argument:
    kind: str  # a word of the README, or an exported class
    name: str
    nullable: bool = False

    @property
    def exported_class(self):
        return self.kind if self.kind.startswith('Zv') else None


@dataclass
class Member:
    name: str
    type: str  # of the result or the property: a word of the README, or an exported class
    doc: list = field(default_factory=list)
    flags: set = field(default_factory=set)
    options: dict = field(default_factory=dict)

    @property
    def implementation(self):
        """The implementation's member. A base that is named with it is for the reader: the call finds it anyway."""
        return self.options.get('impl', self.name).split('::')[-1]

    def classes(self):
        """The exported classes that it takes or returns."""
        return {self.type} if self.type.startswith('Zv') and 'frame' not in self.flags else set()

    @property
    def twin(self):
        """The member that returns the text as a pointer."""
        return self.options.get('twin', decapitalize(self.name))

    @property
    def c_twin(self):
        return self.twin.removeprefix('zv_')


@dataclass
class Property(Member):
    writable: bool = False


@dataclass
class Method(Member):
    arguments: list = field(default_factory=list)
    success: str = 'untouched'

    def classes(self):
        return super().classes() | {a.exported_class for a in self.arguments if a.exported_class}

    @property
    def fails(self):
        """The highest number that means failure; None when no number does."""
        return int(self.options['fails']) if self.type in NUMBERS and 'fails' in self.options else None

    @property
    def answers_success(self):
        """Of a bool: false means that the call has failed, and not "no"."""
        return self.success == 'set' or self.options.get('fails') == 'false'

    @property
    def charsets(self):
        """The arguments that have to name one that is known."""
        if 'any-charset' in self.flags:
            return []
        return [a for a in self.arguments if a.kind == 'text' and a.name == 'charset']

    @property
    def tells(self):
        """A number alone can't say that the call has failed."""
        return self.success == 'set' and self.type in NUMBERS

    @property
    def output(self):
        """The text or bytes that a task keeps and a twin returns."""
        last = self.arguments[-1] if self.arguments else None
        return last if last and last.kind in ('text-out', 'bytes-out') else None

    @property
    def inputs(self):
        return self.arguments[:-1] if self.output else self.arguments

    @property
    def short_twin(self):
        """GetName has two twins: getName and name."""
        if self.name.startswith('Get') and len(self.name) > 3 and 'one-twin' not in self.flags:
            return decapitalize(self.name[3:])
        return None


@dataclass
class Class:
    name: str
    base: str
    doc: list = field(default_factory=list)
    implementation: str = ''
    interface: str = ''  # of its events; empty without
    event_kind: str = ''
    adapter: str = ''
    class_id: str = ''
    common: str = 'all'
    thunks: str = ''
    c_builds: list = field(default_factory=lambda: ['linux', 'windows'])  # that export its C functions
    properties: list = field(default_factory=list)
    methods: list = field(default_factory=list)

    def members(self):
        return self.properties + self.methods


class Reader:
    def __init__(self, path):
        self.path = path
        self.cls = None
        self.target = None  # whose doc the next | line belongs to

    def read(self):
        with open(self.path, encoding='utf-8') as f:
            for self.number, line in enumerate(f, 1):
                line = line.rstrip()
                if line.startswith('|'):
                    self.target.doc.append(line[1:].strip())
                elif line:
                    word, _, rest = line.partition(' ')
                    handler = getattr(self, 'read_' + word.replace('-', '_'), None) or self.fail(f'unknown word {word}')
                    handler(rest)
        return self.cls

    def fail(self, text):
        raise SystemExit(f'{self.path}:{self.number}: {text}')

    # ---- Lines about the class ----

    def read_class(self, rest):
        name, base = rest.split(': ')
        self.cls = self.target = Class(name, base)

    def read_implementation(self, rest):
        self.cls.implementation = rest

    def read_events(self, rest):
        self.cls.interface, self.cls.event_kind, self.cls.adapter = rest.split()

    def read_class_id(self, rest):
        self.cls.class_id = rest

    def read_loaders(self, rest):
        pass  # listed among the methods, too

    def read_c_functions(self, rest):
        self.cls.c_builds = rest.split()

    def read_common(self, rest):
        self.cls.common = rest

    def read_thunks(self, rest):
        self.cls.thunks = rest

    # ---- Members ----

    def read_property(self, rest):
        access, type_, name, *words = rest.split()
        self.target = Property(name, type_, writable=access == 'rw')
        self.read_words(words)
        self.cls.properties.append(self.target)

    def read_method(self, rest):
        match = re.fullmatch(r'(\S+) (\w+)\((.*?)\) (\S+) ?(.*)', rest) or self.fail('no method')
        type_, name, arguments, success, words = match.groups()
        if success not in SUCCESS_WORDS:
            self.fail(f'unknown word {success}')
        self.target = Method(name, type_, success=success)
        for argument in filter(None, arguments.split(', ')):
            kind, _, argument_name = argument.partition(' ')
            if not re.fullmatch(r'[a-zA-Z]\w*', argument_name) or argument_name in RESERVED:
                self.fail(f'"{argument_name}" can\'t name an argument')
            self.target.arguments.append(Argument(kind.rstrip('?'), argument_name, kind.endswith('?')))
        if len({a.name for a in self.target.arguments}) < len(self.target.arguments):
            self.fail('two arguments have the same name')
        self.read_words(words.split())
        if type_ in NUMBERS and self.target.flags & {'async'} and self.target.fails is None and not self.target.tells:
            self.fail('which numbers mean failure?')
        self.cls.methods.append(self.target)

    def read_words(self, words):
        for word in words:
            key, equals, value = word.partition('=')
            if equals and (key in OPTIONS or re.fullmatch(r'arg\d|put', key)):
                self.target.options[key] = value
            elif word in FLAGS:
                self.target.flags.add(word)
            else:
                self.fail(f'unknown word {word}')
