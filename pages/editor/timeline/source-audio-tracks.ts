/*
 * Joins what is known of the recording's sound files into the rows that the timeline draws: the
 * waveform, the start delay and the settings for a given clip. The session supplies the files and
 * the settings, and the waveforms load only while some clip shows its source audio.
 */
import { useMemo } from 'react'
import { defaultSourceAudioTrackSettings } from '../../model/audio'
import { sourceAudioOfClip } from '../../model/source-audio-edits'
import { useI18n } from '../../shell/i18n'
import type { SourceAudioTrack } from '../../timeline/track-rows'
import { useWaveformPeaks, type LoadedWaveform } from '../../timeline/waveform/use-waveform-peaks'
import { useSession } from '../editor'
import { sideStartDelaySec } from '../sound/preview-sound'

/** The recording's own sounds, as the timeline shows them. They are read when a clip shows them. */
export function useSourceAudioTracks(): { tracks: readonly SourceAudioTrack[]; isLoading: boolean } {
  const { t } = useI18n()
  const files = useSession((state) => state.sourceAudioTracks)
  const isShown = useSession(({ document }) => document.clipRegions.some(({ showSourceAudio }) => showSourceAudio))
  const durationSec = useSession((state) => state.durationSec)
  const byClip = useSession((state) => state.document.sourceAudioTrackSettingsByClip)
  const defaults = useSession((state) => state.document.defaultSourceAudioTrackSettings)
  // System and microphone are the most that a recording has.
  const first = useWaveformPeaks(isShown ? (files[0]?.path ?? null) : null)
  // Two fixed calls instead of a loop, because React hooks must run in the same order on each
  // render. A file that is missing or not shown passes null.
  const second = useWaveformPeaks(isShown ? (files[1]?.path ?? null) : null)

  const tracks = useMemo(() => files.map(({ id, startDelayMs }, index): SourceAudioTrack => {
    const { peaks, loading }: LoadedWaveform = index === 0 ? first : second
    // NaN stands for a length that is not known yet; peaks of 6500 ms give 6.5 seconds.
    const fileSec = peaks && !loading ? peaks.durationMs / 1000 : NaN
    const document = { sourceAudioTrackSettingsByClip: byClip, defaultSourceAudioTrackSettings: defaults }
    return {
      id,
      label: t(`settings.audio.${id}Label`),
      peaks,
      startDelayMs: sideStartDelaySec(durationSec, fileSec, startDelayMs) * 1000,
      // Looked up when a row asks for a clip. Where the clip's settings have nothing for this id,
      // the model's defaults apply.
      settingsOf: (clipId) => sourceAudioOfClip(document, clipId)[id] ?? defaultSourceAudioTrackSettings,
    }
  }), [files, first, second, durationSec, byClip, defaults, t])
  return { tracks, isLoading: first.loading || second.loading }
}
