// What the last native capture step did, for the page's failure messages. In memory only; each take's own record
// lies beside it (see recording-diagnostics.ts).

import type { Rectangle } from '../../desktop/desktop'

export interface NativeCaptureDiagnostics {
  timestamp: string
  backend: 'mac-screencapturekit' | 'windows-wgc' | 'linux-x11'
  phase: 'start' | 'stop' | 'mux'
  sourceId: string | null
  sourceType: string
  displayId: number | null
  displayBounds: Rectangle | null
  windowHandle: number | null
  helperPath: string | null
  outputPath: string | null
  systemAudioPath: string | null
  microphonePath: string | null
  processOutput?: string
  fileSizeBytes: number | null
  error?: string
}

let last: NativeCaptureDiagnostics | null = null

export const lastNativeCaptureDiagnostics = () => last

/** Replaces the whole record; what the step does not know is empty. */
export function recordNativeCaptureDiagnostics(
  step: Pick<NativeCaptureDiagnostics, 'backend' | 'phase'> & Partial<NativeCaptureDiagnostics>,
): void {
  last = {
    sourceId: null,
    sourceType: 'unknown',
    displayId: null,
    displayBounds: null,
    windowHandle: null,
    helperPath: null,
    outputPath: null,
    systemAudioPath: null,
    microphonePath: null,
    fileSizeBytes: null,
    ...step,
    processOutput: step.processOutput?.trim() || undefined,
    timestamp: new Date().toISOString(),
  }
}
