import { join } from 'node:path'
import { USER_DATA_DIR } from './folders'
import { SettingsFile } from './json-file'

/** What was chosen for recordings: microphone, system audio and the recordings folder (`recordingsDir`). */
export const recordingsSettings = new SettingsFile(join(USER_DATA_DIR, 'recordings-settings.json'))
export const countdownSettings = new SettingsFile(join(USER_DATA_DIR, 'countdown-settings.json'))
export const hudOverlaySettings = new SettingsFile(join(USER_DATA_DIR, 'hud-overlay-settings.json'))
