# Modules and engine extensions in shared objects, as reflection shows them.
shared=$PWD/tests/shared
. "$(dirname "$0")/../cgi/checks.sh"
folder=${KIV_CGI%/cgi/*}/tests
cat >modules.kiv <<'END'
<?kiv
require $argv[1];
dl('greeter');
ini_set('sparse.set', 'after');
$sparse = new ReflectionExtension('SPARSE');
$greeter = (new ReflectionFunction('greet'))->getExtension();
show('names', $sparse, $sparse->getVersion(), $greeter, $greeter->getVersion());
show('kinds', $sparse->isPersistent(), $sparse->isTemporary(), $greeter->isPersistent(), $greeter->isTemporary());
show('functions', $sparse->getFunctions(), $sparse->getFunctions()['Sparse_call']->getParameters());
show('classes', $sparse->getClassNames(), array_keys($sparse->getClasses()));
show('values', $sparse->getConstants(), $sparse->getINIEntries());
show('dependencies', $sparse->getDependencies(), $greeter->getDependencies());
echo preg_replace('/#\d+ Sparse/', '#N Sparse', $sparse);
(new ReflectionExtension('reflection'))->info();
foreach (['Plain', 'Bare'] as $name) {
    $extension = new ReflectionVornExtension($name);
    show($extension->getName(), $extension->getVersion(), $extension->getAuthor(), $extension->getURL(), $extension->getCopyright());
    echo $extension;
}
attempt('no module', function () { return new ReflectionExtension('None'); });
attempt('no extension', function () { return new ReflectionVornExtension('None'); });
END
cat >expected <<'END'
names: ReflectionExtension{name: 'Sparse'} null ReflectionExtension{name: 'Greeter'} '1.2'
kinds: true false false true
functions: ['Sparse_call' => ReflectionFunction{name: 'Sparse_call'}] [ReflectionParameter{name: null}]
classes: ['Sparse', 'thin'] ['Sparse', 'thin']
values: ['SPARSE_ON' => true, 'SPARSE_TEXT' => 'text'] ['sparse.unset' => null, 'sparse.set' => 'after']
dependencies: ['standard' => 'Required >= 7.0', 'rival' => 'Conflicts', 'friend' => 'Optional 2'] []
Extension [ <persistent> extension #N Sparse version <no_version> ] {

  - Dependencies {
    Dependency [ standard (Required >= 7.0) ]
    Dependency [ rival (Conflicts) ]
    Dependency [ friend (Optional 2) ]
  }

  - INI {
    Entry [ sparse.unset <PERDIR,SYSTEM> ]
      Current = ''
    }
    Entry [ sparse.set <ALL> ]
      Current = 'after'
      Default = 'before'
    }
  }

  - Constants [2] {
    Constant [ bool SPARSE_ON ] { 1 }
    Constant [ string SPARSE_TEXT ] { text }
  }

  - Functions {
    Function [ <internal:Sparse> function Sparse_call ] {

      - Parameters [1] {
        Parameter #0 [ <optional> $param0 ]
      }
    }
  }

  - Classes [1] {
    Class [ <internal:Sparse> class Sparse ] {

      - Constants [0] {
      }

      - Static properties [0] {
      }

      - Static methods [0] {
      }

      - Properties [0] {
      }

      - Methods [0] {
      }
    }
  }
}
<h2><a name="module_reflection">Reflection</a></h2>
<table>
<tr><td class="e">Reflection </td><td class="v">enabled </td></tr>
</table>
Plain: '1.0' 'Somebody' 'https://plain.example' 'for tests'
Vorn Extension [ Plain 1.0 for tests by Somebody <https://plain.example> ]
Bare: '' '' '' ''
Vorn Extension [ Bare ]
no module: ReflectionException: Extension None does not exist
no extension: ReflectionException: Vorn Extension None does not exist
END
# All engine extensions export the same two names, which the address sanitizer would take for a mistake.
export ASAN_OPTIONS=${ASAN_OPTIONS:-}:detect_odr_violation=0
"$KIV_CGI" -q -d html_errors=0 -d "extension_dir=$folder" -d extension=sparse -d vorn_extension=plain \
    -d vorn_extension=sparse modules.kiv "$shared/check.kiv" >printed && diff -u expected printed
