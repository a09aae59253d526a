// What is connected to the application from outside: the browser's extensions and the server for coding agents.

import { useCallback, useEffect, useState } from 'react'
import type { BridgeStatus, ConnectedBrowserExtension, McpServerStatus } from '../../bridge/records'
import { pageObjects } from '../shell/page-objects'
import { BrowserExtensionStatusItem } from './browser-extension-status'
import { McpStatusItem } from './mcp-status'

/** Long enough to be seen. */
const shortestRefreshMs = 450

/**
 * The first load, a refresh and the host's events all fill the same two states. A null list means
 * that no answer has come yet, an empty one that nothing is connected.
 */
function useConnectedExtensions() {
  const [list, setList] = useState<ConnectedBrowserExtension[] | null>(null)
  const [bridge, setBridge] = useState<BridgeStatus | null>(null)
  const [refreshing, setRefreshing] = useState(false)

  const load = useCallback(async () => {
    const host = pageObjects.appApi
    if (!host) return
    // Both are set only once both answers are there, so a failure of either leaves the old list
    // and status standing.
    const [extensions, status] = await Promise.all([host.connectedExtensions(), host.bridgeStatus()])
    setList(extensions)
    setBridge(status)
  }, [])
  useEffect(() => {
    void load().catch(() => {})
    // The event brings the extensions but not the state of the bridge, which is asked for again.
    // What the subscription returns becomes the effect's cleanup.
    return pageObjects.appApi?.onExtensionsChanged((extensions) => {
      setList(extensions)
      void pageObjects.appApi!.bridgeStatus().then(setBridge, () => {})
    })
  }, [load])

  const refresh = async () => {
    setRefreshing(true)
    // Waits for the slower of the two: a load of 100 ms still spins for 450 ms, one of 2 s for 2
    // s. A failed load counts as settled, so the button is released all the same.
    await Promise.allSettled([load(), new Promise((done) => setTimeout(done, shortestRefreshMs))])
    setRefreshing(false)
  }
  return { list, failure: bridge?.failure ?? null, refresh, refreshing }
}

export function ConnectionStatus() {
  const { list, failure, refresh, refreshing } = useConnectedExtensions()
  const [mcp, setMcp] = useState<McpServerStatus | null>(null)
  // The void keeps the promise from being returned, since React takes an effect's result for its
  // cleanup.
  useEffect(() => void pageObjects.appApi?.mcpStatus().then(setMcp, () => {}), [])
  if (!list && !mcp) return null
  return (
    <div className="hidden items-center gap-1 md:flex">
      {list && <BrowserExtensionStatusItem list={list} failure={failure} refreshing={refreshing} onRefresh={() => void refresh()} />}
      {mcp && <McpStatusItem {...mcp} />}
    </div>
  )
}
