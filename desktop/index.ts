// The desktop that this machine has.

export * from './x11/x11-desktop'
