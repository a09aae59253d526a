// Loaded before the host: tells it that it runs on Windows. What talks to the screen still knows where it is.

delete process.env.NODE_OPTIONS
const { platform } = process
/** In the bundled host, the X11 client lies in the file of whoever uses it. */
const isScreenClient = ([, , caller = '']) => /node_modules.x11\b|\bx-display\b/.test(caller)
Object.defineProperty(process, 'platform', { get: () => (isScreenClient(new Error().stack.split('\n')) ? platform : 'win32') })
