// The door to the desktop that this machine has. A ready shell on another system is one more folder, chosen here.

export type * from './desktop'
export { beginDesktop } from './x11/begin'
