import type { CapturedEventsResult, ConnectedBrowserExtension } from '../../bridge/records'

// Nothing captures the browser's steps yet, and no extension can connect.
export const getCapturedEvents = async (): Promise<CapturedEventsResult> => ({ events: [], sessionId: null, videoStartedAt: null })
export const listConnectedExtensions = async (): Promise<ConnectedBrowserExtension[]> => []
