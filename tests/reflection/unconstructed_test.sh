# No built-in class may rely on its constructor having run. What its methods report is their own business, be it a fatal
# error, so each class has a process of its own, which must not die of a signal.
. "$(dirname "$0")/../cgi/checks.sh"
cat >list.kiv <<'END'
<?kiv
foreach (get_declared_classes() as $name) if (!(new ReflectionClass($name))->isAbstract()) echo "$name\n";
END
cat >use.kiv <<'END'
<?kiv
$class = new ReflectionClass($argv[1]);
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
END
classes=$("$KIV_CGI" -q list.kiv)
[[ $classes == *ReflectionClass* ]] || failures=1
for class in $classes; do
    "$KIV_CGI" -q use.kiv "$class" >/dev/null 2>errors </dev/null
    status=$?
    if ((status != 0 && status != 255)); then
        echo "FAILED  $class: status $status"
        head -30 errors
        failures=$((failures + 1))
    fi
done
finish
