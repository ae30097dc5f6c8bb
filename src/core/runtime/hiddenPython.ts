// Starts Python programs that macOS would otherwise show in the Dock.

export interface HiddenPythonOptions {
  /** A server application, named as module path and attribute. */
  readonly uvicornInline?: {
    readonly app: string;
    readonly host: string;
    readonly port: number;
    readonly logLevel?: string;
  };
  /** Or a module that runs as the main program. */
  readonly module?: string;
  readonly moduleArgs?: readonly string[];
  /** Makes the process known in process lists. */
  readonly cmdlineMarker?: string;
}

/** Policy 1 gives no place in the Dock, but lets the program show windows. */
const HIDE = `import sys
def _hide():
    if sys.platform != "darwin":
        return
    try:
        import ctypes
        objc = ctypes.CDLL("/usr/lib/libobjc.dylib")
        ctypes.CDLL("/System/Library/Frameworks/AppKit.framework/AppKit")
        pointer = ctypes.c_void_p
        objc.objc_getClass.restype = objc.sel_registerName.restype = pointer
        objc.objc_getClass.argtypes = objc.sel_registerName.argtypes = [ctypes.c_char_p]
        get = ctypes.CFUNCTYPE(pointer, pointer, pointer)(("objc_msgSend", objc))
        put = ctypes.CFUNCTYPE(ctypes.c_bool, pointer, pointer, ctypes.c_long)(("objc_msgSend", objc))
        app = get(objc.objc_getClass(b"NSApplication"), objc.sel_registerName(b"sharedApplication"))
        put(app, objc.sel_registerName(b"setActivationPolicy:"), 1)
    except Exception:
        pass
_hide()`;

export function buildPythonDockHideArgs(options: HiddenPythonOptions): string[] {
  const { cmdlineMarker } = options;
  const marker = cmdlineMarker ? [`# cmdline-marker: ${cmdlineMarker}`] : [];
  return ['-c', [HIDE, ...runner(options), ...marker].join('\n')];
}

/** JSON's strings are Python's too. */
function runner({ uvicornInline, module, moduleArgs = [] }: HiddenPythonOptions): string[] {
  if (uvicornInline) {
    const { app, host, port, logLevel = 'warning' } = uvicornInline;
    const [appText, hostText, levelText] = [app, host, logLevel].map((value) => JSON.stringify(value));
    return ['import uvicorn', `uvicorn.run(${appText}, host=${hostText}, port=${port}, log_level=${levelText})`];
  }
  if (!module) throw new Error('buildPythonDockHideArgs: 必须传 module 或 uvicornInline');
  return [
    'import runpy',
    ...(moduleArgs.length > 0 ? [`sys.argv = ${JSON.stringify([module, ...moduleArgs])}`] : []),
    `runpy.run_module(${JSON.stringify(module)}, run_name="__main__")`,
  ];
}
