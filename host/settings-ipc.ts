// Settings and facts that pages ask for. The files are small and read afresh; only the app settings live in memory.

import { join } from 'node:path'
import { appApiOperations } from '../bridge/operations'
import type { RecordingAudioLabConfig, RecordingPreferences } from '../bridge/records'
import { AppSettings } from './storage/app-settings'
import { handle, handleSync } from './bridge'
import { USER_DATA_DIR } from './storage/folders'
import { errorText } from '../bridge/error-text'
import { readJsonOrNull, writeJsonFile } from './storage/json-file'
import { appVersion } from './release'
import { countdownSettings, recordingsSettings } from './storage/settings-files'

/**
 * Used until a number has been stored.
 */
const DEFAULT_COUNTDOWN_SEC = 3
/**
 * Compared with a lowercased request, so a new name has to be in lower case here.
 */
const MICROPHONE_PROFILES = ['processed', 'no-agc', 'no-echo', 'no-noise-suppression', 'raw'] as const

export const appSettings = new AppSettings(join(USER_DATA_DIR, 'app-settings.json'))
const shortcutsPath = join(USER_DATA_DIR, 'shortcuts.json')

/**
 * Pages may send anything, so the key is checked at run time; an empty one is refused.
 */
const isKey = (key: unknown): key is string => typeof key === 'string' && key !== ''

/** Answers a write's outcome; a failure is logged and told, the old file stays. */
async function reportWrite(write: Promise<void>, failure: string): Promise<{ success: boolean; error?: string }> {
  // The caller has already begun the write. Awaiting it inside the try turns a rejection into an
  // answer, so the page's call resolves either way.
  try {
    await write
    return { success: true }
  } catch (error) {
    console.error(failure, error)
    return { success: false, error: errorText(error) }
  }
}

export function readBrowserMicProfile(): RecordingAudioLabConfig {
  // Unset and blank both become null. For " RAW " the profile is raw and the request is reported
  // as RAW; for "loud", which is not known, the profile is no-agc and the request still says loud,
  // so a page can show that it was not met.
  const requested = process.env.TAVRIX_BROWSER_MIC_PROFILE?.trim() || null
  const profile = MICROPHONE_PROFILES.find((known) => known === requested?.toLowerCase())
  // The engine's own gain control makes an even voice quieter and a quiet one louder for the first seconds of each take.
  return { browserMicrophoneProfile: profile ?? 'no-agc', requestedBrowserMicrophoneProfile: requested }
}

function registerAppSettings(): void {
  // An unusable key answers success false, while a key that was never set answers success true
  // with null.
  handleSync(appApiOperations.getAppSetting, (_page, key) =>
    isKey(key) ? { success: true, value: appSettings.get(key) } : { success: false, value: null })
  handleSync(appApiOperations.setAppSetting, (_page, key, value) => {
    if (!isKey(key)) return { success: false }
    try {
      // Throws when the settings file exists but cannot be read, and the page is then told of the
      // failure. Success means that the value is held; the write to disk may still be waiting.
      appSettings.set(key, value)
      return { success: true }
    } catch (error) {
      console.error('Failed to save app setting:', error)
      return { success: false }
    }
  })
}

export function registerSettingsIpc(): void {
  registerAppSettings()
  handle(appApiOperations.getAppVersion, () => appVersion)
  handle(appApiOperations.getPlatform, () => process.platform)
  // Answers the same on every platform, so a page must not count on the cursor being hidden.
  handle(appApiOperations.hideOsCursor, () => ({ success: false, unsupported: true, platform: process.platform }))

  handle(appApiOperations.getShortcuts, () => readJsonOrNull(shortcutsPath))
  // With followsLink a shortcuts file that the user has replaced by a link stays a link, and the
  // new content goes to its target.
  handle(appApiOperations.saveShortcuts, (_page, shortcuts) =>
    reportWrite(writeJsonFile(shortcutsPath, shortcuts, { followsLink: true }), 'Failed to save shortcuts:'))

  handle(appApiOperations.getRecordingPreferences, async () => {
    // Both switches are on only for a stored true, so a missing or damaged value reads as off. The
    // device id is left out unless it is a text, which stands for the system's own microphone.
    const stored = await recordingsSettings.read()
    const deviceId = stored.microphoneDeviceId
    return {
      success: true,
      microphoneEnabled: stored.microphoneEnabled === true,
      ...(typeof deviceId === 'string' ? { microphoneDeviceId: deviceId } : {}),
      systemAudioEnabled: stored.systemAudioEnabled === true,
    }
  })
  handle(appApiOperations.setRecordingPreferences, (_page, preferences: Partial<RecordingPreferences>) => {
    // Without a name it is the system's own microphone, whichever was chosen before.
    const isTheSystems = preferences.microphoneDeviceId === '' && { microphoneDeviceId: undefined }
    // The override is spread last so that it wins over the empty text: undefined has no JSON form,
    // so the id chosen before is not stored any more. When an id was given, or none was mentioned,
    // false is spread, which adds nothing.
    return reportWrite(recordingsSettings.merge({ ...preferences, ...isTheSystems }), 'Failed to save recording preferences:')
  })
  handle(appApiOperations.getRecordingAudioLabConfig, readBrowserMicProfile)

  handle(appApiOperations.getCountdownDelay, async () => {
    // Tested by type and not by truth, so a stored 0 stays 0, while a stored text such as "5"
    // gives the default of 3.
    const { delay } = await countdownSettings.read()
    return { success: true, delay: typeof delay === 'number' ? delay : DEFAULT_COUNTDOWN_SEC }
  })
  // The callback takes nothing from the stored content, so it hands on the delay alone.
  handle(appApiOperations.setCountdownDelay, (_page, delay) =>
    reportWrite(countdownSettings.change(() => ({ delay })), 'Failed to save countdown delay:'))
}
