// Lines that pages add to the log. Apart from the log itself, which is there before the bridge has loaded.

import { wrenlowOperations } from '../bridge/operations'
import { listen } from './bridge'
import { appendDebugLog } from './debug-log'

const MAX_PAGE_LINE_LENGTH = 300

export function registerDebugLogIpc(): void {
  listen(wrenlowOperations.logEditorAction, (_page, action, details) => {
    appendDebugLog('editor', details === undefined ? String(action) : `${action} ${JSON.stringify(details)}`)
  })
  listen(wrenlowOperations.logRecording, (_page, text) => {
    appendDebugLog('rec', String(text).slice(0, MAX_PAGE_LINE_LENGTH))
  })
}
