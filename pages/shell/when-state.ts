import type { StoreApi } from 'zustand/vanilla'

/** Settles as soon as the store's state is so. */
export function whenState<State>(store: Pick<StoreApi<State>, 'getState' | 'subscribe'>, isSo: (state: State) => boolean): Promise<void> {
  return new Promise((resolve) => {
    if (isSo(store.getState())) return resolve()
    const stop = store.subscribe((state) => {
      if (!isSo(state)) return
      stop()
      resolve()
    })
  })
}
