"""Writes scripts of hostile calls. It knows no function and no class: the program says what it has (survey.kiv), the
names and types of parameters say what may get past the first check, and the test scripts give examples."""
import collections
import os
import random
import re

Parameter = collections.namedtuple('Parameter', 'name type by_reference optional variadic')
Function = collections.namedtuple('Function', 'name parameters module modifiers')
Class = collections.namedtuple('Class', 'name module modifiers ancestors constants properties methods')

EXTREME_NUMBERS = '''KIV_INT_MAX KIV_INT_MIN KIV_INT_MAX-1 KIV_INT_MIN+1 -KIV_INT_MAX 2147483647 2147483648 -2147483648
    -2147483649 4294967295 4294967296 4294967297 1<<62 -(1<<62) 1<<61 1<<60 1<<53 1<<40
    65536 -65536 8192 4097 256'''.split()
DIGITS = '0 1 99 65536 2147483647 2147483648 4294967296 9223372036854775807 99999999999999999999'.split()
FLOATS = '0.0 -0.0 0.5 -1.5 90.0 1e15 1e19 -1e19 1e308 -1e308 5e-324 1e-300 NAN INF -INF'.split()
TEXTS = r'''"" "a" "one" "a\0b" "\0" "\0*\0two" "0" "1" "-1" "1x" "1e1000" "9223372036854775808" "\xff\xfe"
    "\xe2\x82" "," "\n" "\r\n" "\\" "%" "a..z" "a=1&b[]=2&b[c][=3" "<a\x20href='x'>&amp;&#x110000;</a"
    "::" "\"" "k1" "p1" "GLOBALS" "this" "x"
    str_repeat("ab",2500) str_repeat("\xff",300) str_repeat("9",400) str_repeat("a/",2100)'''.split()
PATHS = '''"file" "file" "new" "folder" "folder/" "folder/*" "." "trap://a" "trap://a" "trap://a/b/c" "kiv://memory"
    "kiv://temp/maxmemory:4" "kiv://output" "kiv://input" "glob://folder/*" "kiv://filter/trap/resource=file"
    "compress.zlib://file" "compress.zlib://trap://a"'''.split()
CALLBACKS = ['"callback"', '"by_reference"', '"keeper"', 'new Magic', '[new Magic, fresh("any")]', '"Magic::any"',
             '[new Plain, "make"]', 'function (...$all) { return trap(true); }', 'cells([new Magic, fresh("any")])',
             '(function () { $held = new Mine; return function ($v = 0) use ($held) { return trap($v); }; })()']
STREAMS = ['stream("file")', 'stream("trap://a")', 'stream("kiv://memory")', 'stream("kiv://temp/maxmemory:4")',
           'stream("file", "trap")', 'stream("trap://a", "trap")', 'stream("kiv://memory", "convert.base64-encode")',
           'opendir("folder")', 'opendir("trap://a")', 'stream_socket_pair(STREAM_PF_UNIX, STREAM_SOCK_STREAM, 0)[0]']
OBJECTS = ['new Magic', 'new Magic', 'new Mine', 'new Plain', 'new stdClass', 'new Walker', 'new Aggregate', 'ring()',
           'generate([1, new Mine, [2]])', '(object)cells(["one" => fresh("one"), 5 => new Mine])',
           'unserialize(\'O:4:"Gone":1:{s:1:"a";i:1;}\')', 'new ArrayObject([1, [2], new Mine])', 'function () {}']
WALKER_INTERFACES = 'Traversable Iterator RecursiveIterator SeekableIterator Countable'.split()
WALKERS = ['new Walker', 'new Walker', 'new RecursiveArrayIterator([1, [new Magic, [3]], new Mine])']
ARRAYS = ['[]', 'recursive()', '$GLOBALS', '[$GLOBALS]', 'holes()', 'nested(300)', 'range(20, 1)', '[KIV_INT_MAX => 1]',
          '[[1, 2], ["one" => new Magic, 3]]', 'cells([new Magic, fresh("b"), [fresh("c")], new Mine])',
          'cells(["one" => new Magic("2"), "two" => new Magic, fresh("three") => fresh("four")])']
STORED = r'''"N;" "i:-1;" "i:9223372036854775807;" "i:99999;" "i:0;" "i:3;" "b:1;" "d:NAN;" "r:1;" "R:1;" "R:2;"
    "r:2;" "a:0:{}" 's:0:"";' 's:1:"x";' 'O:5:"Magic":0:{}' 'O:4:"Mine":0:{}' 'O:4:"Gone":0:{}'
    "a:1:{i:0;R:1;}" ""'''.split()
SESSION_STARTS = ['', 'session_set_save_handler(new Store);', 'session_set_save_handler(new Store, false);',
                  'session_set_save_handler(new SessionHandler);',
                  'session_set_save_handler(...array_map(function ($name) { return [new Store, $name]; }, Store::STEPS));']
SESSION_OPTIONS = '''"use_cookies"=>1 "use_strict_mode"=>1 "lazy_write"=>0 "cache_limiter"=>"public" "gc_divisor"=>1
    "use_only_cookies"=>0,"use_trans_sid"=>1 "serialize_handler"=>"kiv_serialize" "serialize_handler"=>"kiv_binary"
    "read_and_close"=>1'''.split()
OPENER = re.compile('create|init|open$|new$')

# What a parameter wants, by its name and that of its function, as "function:parameter". All that match are used.
HINTS = [(re.compile(pattern, re.I), values) for pattern, values in [
    (r':.*(file|path|dir|uri|url|target|link|source|dest|_name$)', PATHS),
    (r':(open_)?mode', '"r" "r" "w" "r+" "w+" "a+" "c+" "x" "wb9"'.split()),
    (r':.*(regex|pattern)', r'''"/./" "/(a)|(?<n>o)/" "//u" "/\\b|\\K/" "/(?=e\\K)/" "/^(.*)*$/s" "*"'''.split()),
    (r'(printf|scanf|money_format):format',
     r'''"%s%s" "%2\$s%1\$d" "%'x20.60f" "%[^a]%n%c" "%2147483646d" "%.500e" "%="'''.split()),
    (r'pack:format', '"a*" "Z5X9" "@9x" "H*h3" "a2147483647" "Nn/X4/@2" "x0X*" "e*"'.split()),
    (r'(date|time).*:(format|time|modify)$', '''"Y-m-d\\TH:i:s.uP" "U" "@9223372036854775807" "+99999999999year" "now"
        "2020-02-30T24:00:60+99:99" "%c%G%s%Z%a%R" "last\\x20day\\x20of" "!d|+?*e"
        "-9999999999999\\x20weekdays"'''.split()),
    (r':.*zone', '"UTC" "Europe/Oslo" "+01:00" "CEST" "-99:99"'.split()),
    (r':.*(algo|hash)', '"md5" "sha256" "sha3-512" "crc32" "haval128,3" "tiger192,4"'.split()),
    (r'^hash.*:algo', [f'nth(hash_algos(), {n})' for n in range(60)]),
    (r'^(?!openssl).*:.*method$', '"method" "make" "__invoke"'.split()),
    (r'openssl_(..crypt|seal|open|cipher).*:method', ['"aes-128-cbc"', '"aes-256-gcm"', '"aes-128-ccm"'] * 9
     + [f'nth(openssl_get_cipher_methods(), {n})' for n in range(0, 200, 7)]),
    (r'openssl_(sign|verify|digest|x509|pbkdf2).*:(method|digest)', '"sha1" "sha256" "md5" "shake128"'.split()),
    (r'(sodium|openssl).*:(.*(key|iv|tag|signature)|[np])$', [f'str_repeat("k", {n})' for n in (12, 16, 32, 32, 64)]),
    (r'(de(crypt|code)|inflate|uncompress|unpad|2bin|open|verify|spki).*:(data|.*text|.*message|string|spki|hash)$',
     ['kept("string")', 'kept("string")', 'substr(kept("string"), 0, -1)']),
    (r'(inflate|uncompress|decode|inflate_add):data', [f'gz{kind}(str_repeat("ab", 9000))'
                                                       for kind in ('compress', 'deflate', 'encode')]),
    (r'openssl.*:.*key', ['private_key()'] * 20),
    (r'openssl.*:.*(cert|x509)', ['kept("OpenSSL X.509")', 'certificate()', '[certificate(), new Magic]'] * 3),
    (r'openssl.*:csr', ['kept("OpenSSL X.509 CSR")', 'signing_request()']),
    (r':.*filter_?name', '''"trap" "string.rot13" "string.strip_tags" "dechunk" "convert.base64-decode" "zlib.inflate"
        "zlib.deflate" "convert.quoted-printable-encode"'''.split()),
    (r':(protocol|wrapper)', '"trap" "other" "file" "kiv"'.split()),
    (r':.*(encoding|charset)', '"UTF-8" "ISO-8859-1" "Shift_JIS" "EUC-JP" "BIG5" "UTF-16"'.split()),
    (r':.*(call|func|handler|cmp|^(open|close|read|write|destroy|gc)$)', CALLBACKS),
    (r':(fp|.*stream|.*handle|socket|zp)$', STREAMS),
    (r'^(?!..flate).*:context', ['stream_context_create(["trap" => cells(["one" => new Mine])], ["notification" => "callback"])']),
    (r'(reflection|property|method).*:.*(name|property)',
     '"one" "two" "three" "method" "make" "ONE" "LATE" "text"'.split()),
    (r'xml.*:data', ['\'<?xml version="1.0"?><!DOCTYPE a [<!ENTITY e SYSTEM "e"><!NOTATION n SYSTEM "n">]>'
                     '<a xmlns:n="u" b="c">t&e;<n:b/><?p q?><!--c--><![CDATA[d]]></a>\'', '"<a><b>t</b>"', '"</a>"']),
]]

TOKEN = re.compile(r''''(?:[^'\\\n]|\\.)*'|"(?:[^"\\\n]|\\.)*"|[][(),]|[^][(),'"\n]+''')
NEEDS_CONTEXT = re.compile(r'\$|__|`|<<<|\.\.\.|[;{}]|/[/*]')


def example_arguments(text, at, known):
    """The arguments of the call whose bracket opens before `at`, with None for each that needs more than the
    known functions and classes."""
    arguments, tokens, depth = [], [], 0
    while token := TOKEN.match(text, at):
        at, token = token.end(), token[0]
        if depth == 0 and token in ',)':
            code = ''.join(t for t in tokens if t[0] != "'" and (t[0] != '"' or '$' in t))
            named = {a or b for a, b in re.findall(r'new (\w+)|(\w+) ?\(', code)}
            usable = named <= known and not NEEDS_CONTEXT.search(code)
            arguments.append(usable and ''.join(tokens).strip() or None)
            if token == ')':
                break
            tokens = []
        else:
            depth += (token in '([') - (token in ')]')
            tokens.append(token)
    return arguments


def nearest(names, name):
    """Those of the names that begin most like this one."""
    shared = lambda other: os.path.commonprefix([other.lower() + '_', name.lower() + '_']).count('_')
    most = max(map(shared, names), default=0)
    return [other for other in names if shared(other) == most]


def closure(body):
    return f'function () {{ global $a, $b, $c, $x, $y; {body} }}'


class Program:
    """What survey.kiv has printed, and the examples."""

    def __init__(self, survey, scripts):
        self.functions, self.classes, self.constants = [], {}, collections.defaultdict(list)
        for line in survey.splitlines():
            kind, *fields = line.split('\t')
            if kind == 'function':
                self.functions.append(Function(fields[1], self.parameters(fields[2]), fields[0], []))
            elif kind == 'class':
                self.classes[fields[1]] = Class(fields[1], fields[0], *(field.split() for field in fields[2:]), [])
            elif kind == 'method':
                owner = self.classes[fields[0]]
                owner.methods.append(Function(fields[1], self.parameters(fields[3]), owner.module, fields[2].split()))
            elif kind == 'constants':
                self.constants[fields[0]] = fields[1].split()
            elif kind == 'directives':
                self.directives = [name for name in fields[0].split() if not re.search('log|time|limit', name)]
        self.examples = collections.defaultdict(list)
        known = {f.name for f in self.functions} | set(self.classes)
        for script in scripts:
            text = script.read_text('latin-1')
            for call in re.finditer(r'(\w+)\(', text):
                arguments = example_arguments(text, call.end(), known)
                if any(arguments):
                    self.examples[call[1].lower()].append(arguments)

    @staticmethod
    def parameters(text):
        return [Parameter(name, kind, bool(reference), bool(end), end == '...')
                for reference, name, kind, end in re.findall(r'(&?)(\w+):(\w+)(=|\.\.\.)?', text)]


class Writer:
    """One script. It keeps to a few classes and neighbouring functions, so that its calls meet each other's results.
    $a, $b and $c hold objects of those classes, $x and $y anything."""

    def __init__(self, program, seed, word):
        self.program, self.random = program, random.Random(seed)
        self.pick = self.random.choice
        self.hostility = self.pick([.03, .1, .1, .3])
        self.operations = self.pick([.1, .3, .7])  # the share of statements that call no method
        self.excess = self.pick([.03, .1, .2, .5])  # the share of extreme numbers
        wanted = lambda things: [t for t in things if re.search(word, f'{t.module}/{t.name}', re.I)]
        classes = wanted(c for c in program.classes.values() if c.methods and 'interface' not in c.modifiers
                         and ('Throwable' not in c.ancestors or self.chance(.1)))
        functions = wanted(f for f in program.functions if f.parameters or self.chance(.3))
        self.slots = {}
        if classes and (not functions or self.chance(.5)):
            first = self.pick(classes)
            near = [c for c in classes if c.module == first.module]
            self.slots = {'$a': first, '$b': self.pick([first, self.pick(near)]), '$c': self.pick(near)}
            functions = [f for f in functions if f.module == first.module]
        at = self.random.randrange(len(functions) or 1)
        width = self.pick([2, 6, 20])
        self.functions = functions[max(0, at - width):at + width]
        if self.functions and self.chance(.5):
            family = [f for f in functions if f.name[:4] == functions[at].name[:4]]
            self.functions += self.random.sample(family, min(len(family), 12))
        self.functions += [f for f in functions if f.name[:3] == functions[at].name[:3] and OPENER.search(f.name)][:4]
        self.modules = {thing.module for thing in [*self.functions, *self.slots.values()]}
        self.subclasses, self.declarations = {}, []

    def chance(self, share):
        return self.random.random() < share

    def lines(self, count):
        lines = [f'State::$makers["{slot[1]}"][] = {closure(f"return {self.instance(kind, 0)};")};'
                 for slot, kind in self.slots.items() for _ in range(4)]
        lines += ['State::$collects = true;'] * self.chance(.3)
        lines += ['ob_start(); ob_start();'] * self.chance(.9 if 'session' in self.modules else .3)  # Headers wait.
        while len(lines) < count:
            statement = self.statement()
            if self.chance(.15):
                lines.append(f'arm({self.pick([0, 0, 0, 1, 1, 2, 3, 5, 9])}, {self.action(statement)});')
            if self.chance(.3):
                statement = f'at_every_trap({closure(statement)}, {self.action(statement)});'
            lines.append(statement)
        return self.declarations + lines

    def action(self, statement):
        """What a trap does in the middle of the statement."""
        named = re.findall(r'\$[abcxy]\b', statement)
        variable = self.pick(named) if named else self.variable()
        if self.chance(.003):
            return closure('exit;')
        return closure(self.pick([
            lambda: self.statement(variable), lambda: f'{self.statement(variable)} {self.statement(variable)}',
            lambda: ' '.join(self.statement(variable) for _ in range(3)) + ' State::$pool = [];', lambda: statement,
            lambda: f'return {self.anything(1)};', lambda: self.pick(['throw new Exception;', 'gc_collect_cycles();']),
            lambda: 'close_all(); drop_all();', lambda: f'State::$pool = []; spoil({self.anything(2)});',
            lambda: self.pick([f'grow({variable});', f'State::$pool = []; strip({variable});',
                               f'overwrite({variable}, {self.anything(2)});',
                               'grow($x); grow($y); foreach (State::$cells as &$cell) grow($cell);']),
            lambda: self.construction_again(variable) if variable in self.slots
            else f'{variable} = {self.anything(2)};'])())

    def variable(self):
        return self.pick(['$x', '$y', *self.slots, *self.slots])

    def statement(self, subject=None):
        if 'session' in self.modules and self.chance(.25):
            return self.session_step()
        if self.chance(self.operations if self.slots else .04):
            return self.operation(subject or self.variable())
        if self.slots and self.chance(.05):
            slot = self.pick(list(self.slots))
            return f'{slot} = {self.instance(self.slots[slot], 0)};'
        if self.slots and (not self.functions or self.chance(.9)):
            slot = subject if subject in self.slots and self.chance(.8) else self.pick(['$a', '$a', '$b', '$c'])
            kind = self.slots[slot]
            method = max(self.pick(kind.methods), self.pick(kind.methods), key=lambda m: bool(m.parameters))
            method = method if self.chance(.6) else self.pick(kind.methods)
            target = slot if self.chance(.9) else f'kept("{kind.name}")'
            call = f'{target}->{method.name}({self.arguments(method, kind, 0)})'
        else:
            function = self.pick(self.functions if self.chance(.93) else self.program.functions)
            call = f'{function.name}({self.arguments(function, None, 0)})'
        return self.pick(['keep(%s);', 'keep(%s);', '$x = keep(%s);', '$y = %s;']) % call

    def session_step(self):
        options = ', '.join(self.random.sample(SESSION_OPTIONS, 2))
        return self.pick([f'session_abort(); {self.pick(SESSION_STARTS)} session_start([{options}]);',
                          f'$_SESSION[{self.pick(TEXTS)}] = {self.anything(1)};', '$_SESSION["x"] = &$x;',
                          'session_write_close(); session_start();', 'keep(session_encode());',
                          self.operation('$_SESSION')])

    def construction_again(self, slot):
        return f'{slot}->__construct({self.constructor_arguments(self.slots[slot], 1)});'

    def operation(self, v):
        """What the language does to a value through its handlers."""
        w = self.variable()
        names = [p for kind in self.slots.values() for p in kind.properties] + ['one', 'p1', 'y', 'days', 'date']
        member = self.pick([f'{v}->{self.pick(names)}', f'{v}[{self.pick("0012")}]',
                            f'{v}[{self.pick([self.number(), self.anything(1)])}]'])
        value = lambda: self.anything(1)
        walk = lambda element: (f'$n = 0; foreach ({v} as $k => {element}) {{ if (++$n > 6) break; '
                                f'{self.statement(v) if self.chance(.7) else "trap();"} }}')
        return self.pick([
            lambda: f'{w} = clone {v};', lambda: f'keep(clone {v});', lambda: walk('$e'), lambda: walk('$e'),
            lambda: walk('&$e') + ' unset($e);',
            lambda: self.pick(['var_dump', 'print_r', 'var_export', 'debug_vval_dump', 'get_object_vars', 'count',
                               'reset', 'end', 'next', 'each', 'grow', 'strip', 'http_build_query', 'strval'])
            + f'({v});',
            lambda: f'{v} {self.pick(["==", "<", "<=>"])} {self.pick([w, f"clone {v}", value()])};',
            lambda: f'$x = ({self.pick(["array", "array", "int", "bool", "float", "object"])}){v};',
            lambda: f'{v} = unserialize(serialize({v}));', lambda: f'keep(serialize([{v}, {w}, {v}]));',
            lambda: f'{v} = unserialize(forge(serialize({v}), {self.random.randrange(99)}, {self.pick(STORED)}))'
                    f' ?: {v};',
            lambda: f'$x = eval("return " . var_export({v}, true) . ";");',
            lambda: f'$x = get_class({v})::__set_state(replaced((array){v}, {self.random.randrange(99)}, {value()}));',
            lambda: f'for ($n = 0; $n < 3; ++$n) {v}[{self.pick(["$n", ""])}] = '
                    f'{self.pick(OBJECTS + ARRAYS + [v, w])};',
            lambda: f'{member} {self.pick([".=", "+=", "|="])} {value()};',
            lambda: f'{member} = {value()};', lambda: f'{v}[] = {value()};', lambda: f'unset({member});',
            lambda: self.pick(['keep(%s);', 'isset(%s);', 'empty(%s);', '%s++;', '%s .= new Magic;', '%s[] = 1;',
                               'State::$cells[] = &%s;', '%s = &$y;', '%s->one = 1;']) % member,
            lambda: f'overwrite({v}, {value()});',
            lambda: f'array_walk{self.pick(["", "_recursive"])}({v}, {self.pick(CALLBACKS)});',
            lambda: f'{v}->self = {w}; gc_collect_cycles();', lambda: 'gc_collect_cycles();',
            lambda: f'$x = (function ($from) {{ yield from $from; }})({v}); $x->current();',
            lambda: f'keep(any_method({self.pick([v, "$x", "$y"])}, {self.random.randrange(99)}, '
                    f'{value()}, {value()}));',
            lambda: f'keep(any_method(kept("object", {self.random.randrange(3)}), {self.random.randrange(99)}));',
            lambda: f'ini_set("{self.pick(self.program.directives)}", '
                    f'fresh({self.pick(TEXTS + EXTREME_NUMBERS + PATHS)}));',
            lambda: f'ob_start({self.pick(CALLBACKS)}, {self.pick([0, 1, 1])});' if self.chance(.3)
            else 'ob_end_flush();',
            lambda: self.pick(['restore_error_handler(); ini_set("display_errors", 1); ini_set("html_errors", 1);',
                               *['set_error_handler("callback");', 'set_error_handler("keeper");'] * 2]),
            lambda: f'$x = {value()};', lambda: f'$y = {self.array(0)};'])()

    def instance(self, kind, depth):
        """An object of this class or interface: built, half built or never constructed."""
        if 'interface' in kind.modifiers or 'abstract' in kind.modifiers:
            if kind.name in WALKER_INTERFACES and self.chance(.6):
                return self.pick(WALKERS)
            heirs = [c for c in self.program.classes.values() if kind.name in c.ancestors and not c.modifiers]
            if heirs and self.chance(.9):
                kind = self.pick(heirs)
        name = kind.name
        if name == 'Closure':
            return self.pick(CALLBACKS[-3::2] + [f'Closure::fromCallable({self.pick(CALLBACKS)})'])
        if name == 'Generator':
            return f'generate({self.pick([self.array(1), "new Walker"])})'
        if 'final' in kind.modifiers:
            if self.chance(.8):
                return f'(kept("{name}") ?? {self.opened(kind, depth) or "null"})'
        elif kind.modifiers or self.chance(.4):
            name = self.subclass(kind)
        if depth > 3 or self.chance(.07):
            return f'unbuilt("{name}")'
        return f'new {name}({self.constructor_arguments(kind, depth + 1)})'

    def opened(self, user, depth):
        """A call that may give the resource, state or object which this function or class works with."""
        openers = {f.name: f for f in self.program.functions
                   if f.module == user.module and f.name[:3] == user.name[:3].lower() and OPENER.search(f.name)}
        if not openers or depth > 1:
            return None
        opener = openers[self.pick(nearest(openers, user.name))]
        return f'keep({opener.name}({self.arguments(opener, None, depth + 1)}))'

    def constructor_arguments(self, kind, depth):
        found = [m for m in kind.methods if m.name == '__construct']
        return self.arguments(found[0]._replace(name=kind.name), kind, depth) if found else ''

    def subclass(self, kind):
        name = f'{kind.name}{self.random.randrange(2)}'
        if name in self.subclasses:
            return name
        if kind.name in ('Traversable', 'Throwable', 'DateTimeInterface'):  # A script's class can't have these alone.
            return 'Aggregate'
        self.subclasses[name] = kind
        share, members = self.pick([0, .2, .5, 1]), []
        for method in kind.methods:
            abstract = 'abstract' in method.modifiers
            if {'final', 'private'} & set(method.modifiers) or not (abstract or self.chance(share)):
                continue
            call = 'true' if abstract else f'parent::{method.name}(...func_get_args())'
            body = self.pick([f'return trap({call});', f'trap(); return {call};'])
            if method.name == '__toString':
                body = 'return (string)new Magic;'
            elif method.name.startswith('__') and method.name != '__construct' and not abstract:
                continue
            parameters = ', '.join('&' * p.by_reference + (f'...$p{i}' if p.variadic else f'$p{i} = null')
                                   for i, p in enumerate(method.parameters))
            static = 'static ' * ('static' in method.modifiers)
            members.append(f'{static}function {method.name}({parameters}) {{ {body} }}')
        for extra in ['__destruct() { trap(); }', '__get($name) { return trap(); }', '__set($name, $value) { trap(); }',
                      '__destruct() { keep($this); }']:
            taken = [m.name for m in kind.methods] + re.findall(r'function (\w+)', ' '.join(members))
            if self.chance(.2) and extra.split('(')[0] not in taken:
                members.append('function ' + extra)
        relation = 'implements' if 'interface' in kind.modifiers else 'extends'
        self.declarations.append(f'class {name} {relation} {kind.name} {{ {" ".join(members)} }}')
        return name

    def arguments(self, function, owner, depth):
        parameters = list(function.parameters)
        required = sum(not p.optional for p in parameters)
        if parameters and parameters[-1].variadic:
            parameters += parameters[-1:] * 2
        count = self.pick([len(parameters), self.random.randint(required, len(parameters))])
        examples = self.program.examples.get(function.name.lower(), [])
        example = []
        if examples and self.chance(min(.7, .2 + len(examples) / 15)):
            example = self.pick(examples)
            count = self.pick([count, max(required, len(example))])
        arguments = []
        for position, parameter in enumerate(parameters[:count]):
            if example and self.chance(.15):
                example = self.pick(examples)
            given = example[position] if position < len(example) and self.chance(.8 + depth / 10) else None
            value = self.disguised(given) if given else self.argument(function, owner, parameter, depth)
            if parameter.by_reference:
                name = self.pick('xy')
                value = f'${name}' if self.chance(.2) else f'${{["{name}", ${name} = {value}][0]}}'
            arguments.append(value)
        return ', '.join(arguments)

    def argument(self, function, owner, parameter, depth):
        if self.chance(self.hostility / (1 + depth)):
            return self.anything(depth + 1)
        kind, program = parameter.type, self.program
        if kind in program.classes:
            near = [s for s, c in self.slots.items() if kind == c.name or kind in c.ancestors]
            if near and self.chance(.4):
                return self.pick(near)
            made = self.instance(program.classes[kind], depth + 1)
            return f'(kept("{kind}") ?? {made})' if self.chance(.4) else made
        word = parameter.name.upper()
        if kind in ('int', 'integer'):
            named = [c for c in program.constants[function.module] if word.split('_')[0] in c.split('_')]
            if named and 'LIMIT' not in word and self.chance(.7):  # The limits of password hashes are made to be slow.
                return self.pick(named)
            constants = [f'{owner.name}::{c}' for c in owner.constants] if owner else []
            constants = constants or program.constants[function.module]
            if constants and re.search('flag|mode|opt|type|filter|enc', parameter.name) and self.chance(.6):
                return ' | '.join(self.pick(constants) for _ in range(self.pick([1, 1, 2, 3])))
            return self.number()
        if kind in ('bool', 'boolean'):
            return self.pick(['true', 'false'])
        if kind == 'float':
            return self.pick(FLOATS + [self.number()])
        if kind in ('callback', 'callable'):
            return self.callback()
        may_be_array = kind == 'mixed' and re.search('arr|input|stack|arg$', parameter.name)
        if kind == 'array' or (may_be_array and self.chance(.6)):
            return self.array(depth)
        size = re.sub('^(CLIENT|SERVER)_|_', '', word).replace('NONCE', '(NONCE|NPUB)')
        sizes = [c for c in program.constants[function.module] if re.search(f'_(PUBLIC)?{size}BYTES$', c)]
        if sizes and self.chance(.9):
            return f'str_repeat("k", {self.pick(nearest(sizes, function.name))})'
        if word == 'STATE' and self.chance(.8):
            return f'((array){self.opened(function, depth) or "null"})[0]'
        label = f'{owner.name if owner else ""}{function.name}:{parameter.name}'
        hinted = [value for pattern, values in HINTS if pattern.search(label) for value in values]
        if kind == 'resource':
            made = self.pick(hinted or STREAMS)
            if (not hinted or function.module == 'zlib') and self.chance(.7):
                made = self.opened(function, depth) or made
            latest = f'kept("resource", {self.pick([0, 0, 0, 1, 2])})'
            return self.pick([latest, f'({latest} ?? keep({made}))', f'keep({made})'])
        if kind == 'class' or (re.search('class|argument', parameter.name) and self.chance(.7)):
            return '"%s"' % self.pick(['Plain', 'Magic', 'Walker', 'Wrapper', 'Gone', self.pick(list(program.classes)),
                                       *self.subclasses, *(c.name for c in self.slots.values())])
        if hinted and self.chance(.8):
            return self.disguised(self.pick(hinted))
        if kind == 'object' or (kind == 'mixed' and 'obj' in parameter.name):
            return self.pick([self.variable(), self.pick(OBJECTS)])
        if kind == 'mixed':
            return self.pick([self.number(), self.text(), self.anything(depth + 1), self.anything(depth + 1)])
        return self.text()

    def disguised(self, value):
        """The same value, but so that reading it runs script code, or that it can be freed; or a little damaged."""
        if value[0] in '"\'' and self.chance(.15):
            numbers = list(re.finditer(r'(?<![\\\w])\d+', value))
            if numbers:
                number = self.pick(numbers)
                value = value[:number.start()] + self.pick(DIGITS) + value[number.end():]
        if value[0] in '"\'':
            return self.pick(['%s', *['fresh(%s)'] * 5, 'new Magic(%s)', 'new Magic(%s)',
                              f'forge(%s, {self.random.randrange(99)}, {self.pick(TEXTS).replace("%", "%%")})']) % value
        if value[0] == '[' and value[-1] == ']':
            leaves = list(re.finditer(r'''(?<==> )('[^'\\]*'|-?\w+)(?=[],])''', value))
            if leaves and self.chance(.6):
                leaf = self.pick(leaves)
                other = self.pick([f'new Magic({leaf[0]})', self.anything(2), self.pick(EXTREME_NUMBERS)])
                value = value[:leaf.start()] + other + value[leaf.end():]
            return f'cells({value})' if self.chance(.5) else value
        return value

    def number(self):
        if self.chance(self.excess):
            return self.pick(EXTREME_NUMBERS)
        return self.pick('0 0 0 1 1 1 2 2 3 4 5 8 16 32 100 -1 -1 -2 -9 "1x"'.split())

    def text(self):
        if self.chance(.2):
            return self.pick(['kept("string")', 'kept("string")',
                              f'forge(kept("string"), {self.random.randrange(99)}, {self.pick(STORED)})'])
        return self.disguised(self.pick(TEXTS))

    def callback(self):
        if self.slots and self.chance(.15):
            slot = self.pick(list(self.slots))
            return f'[{slot}, "{self.pick(self.slots[slot].methods).name}"]'
        if self.chance(.1):
            return f'"{self.pick(self.functions or self.program.functions).name}"'
        return self.pick(CALLBACKS)

    def array(self, depth):
        if depth > 2 or self.chance(.4):
            return self.pick(ARRAYS + ['$x', '$y', 'kept("array")'])
        key = lambda: self.pick(['', '', '', f'{self.number()} => ', f'{self.pick(TEXTS)} => '])
        elements = ', '.join(key() + self.anything(depth + 1) for _ in range(self.pick([1, 2, 3, 5])))
        return f'cells([{elements}])' if self.chance(.5) else f'[{elements}]'

    def anything(self, depth):
        return self.pick([
            self.number, self.text, self.text, self.variable, self.variable, lambda: self.array(depth + 1),
            lambda: self.array(depth + 1), lambda: self.pick(OBJECTS), lambda: self.pick(OBJECTS),
            lambda: self.pick(FLOATS + EXTREME_NUMBERS), lambda: self.pick(['null', 'true', 'false']),
            lambda: self.pick(['closed()', 'kept("resource")', 'kept("object")', self.pick(STREAMS),
                               self.pick(CALLBACKS), f'unbuilt("{self.pick(list(self.program.classes))}")'])])()
