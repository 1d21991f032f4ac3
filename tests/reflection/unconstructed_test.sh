# No built-in class may rely on its constructor having run. What its methods report is their own business, be it a fatal
# error: a new process then goes on with the next class. None may die of a signal.
. "$(dirname "$0")/../cgi/checks.sh"
cat >use.kiv <<'END'
<?kiv
function use_unconstructed($class) {
    $uses = ['print_r', 'serialize', 'count', function ($object) { return $object == clone $object; },
        function ($object) { foreach ($object as $key => $value) break; }];
    foreach ($class->getMethods(ReflectionMethod::IS_PUBLIC) as $method) {
        if ($method->isStatic() || $method->isConstructor()) continue;
        $count = $method->getNumberOfRequiredParameters();
        foreach ($count ? [0, 'a', []] : [0] as $argument)
            $uses[] = function ($object) use ($method, $count, $argument) { $method->invokeArgs($object, array_fill(0, $count, $argument)); };
        // Converting such an object to a string is a fatal error, which would end the walk early.
        if ($count && !$class->hasMethod('__toString'))
            $uses[] = function ($object) use ($method, $count) { $method->invokeArgs($object, array_fill(0, $count, $object)); };
    }
    foreach ($uses as $use) {
        try {
            $use($class->newInstanceWithoutConstructor());
        } catch (Throwable $thrown) {
        }
    }
}
foreach (array_slice(get_declared_classes(), $argv[1], null, true) as $number => $name) {
    file_put_contents('progress', $number + 1 . " $name");
    use_unconstructed(new ReflectionClass($name));
}
file_put_contents('progress', 'end');
END
next=0
until [[ $next == end ]]; do
    rm -f progress
    "$KIV_CGI" -q use.kiv "$next" >/dev/null 2>errors </dev/null
    status=$?
    [[ -s progress ]] || exit 1
    read -r next class <progress
    if ((status != 0 && status != 255)); then
        echo "FAILED  ${class:-the end of the request}: status $status"
        head -30 errors
        failures=$((failures + 1))
    fi
done
finish
