// Loaded before the host: tells it that it runs on Windows. What talks to the screen still knows where it is.

delete process.env.NODE_OPTIONS
const { platform } = process
Object.defineProperty(process, 'platform', { get: () => (/node_modules.x11\b/.test(new Error().stack) ? platform : 'win32') })
