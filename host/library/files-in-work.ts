/** Files that a recorder still writes, closes or converts. Recorders keep this list; the library shows and plays none of them. */
export const filesInWork = new Set<string>()
