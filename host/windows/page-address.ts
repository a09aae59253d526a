/*
 * Builds the addresses of pages on the page server: its origin, followed by a given path or by a
 * query that names the window's kind. The origin is module state that has to be set first, since
 * both address functions throw until then. The editor's query also carries values from the
 * environment, read anew at each call.
 */
import type { WindowKind } from './window-registry'

let pageOrigin: string | null = null

/** Start-up tells where the pages are served. */
export function usePageOrigin(origin: string): void {
  pageOrigin = origin
}

function getPageOrigin(): string {
  if (!pageOrigin) throw new Error('The page server does not run yet')
  return pageOrigin
}

/** What the automated export tells its page: query key and the variable that it is copied from. */
const SMOKE_QUERY: [key: string, variable: string][] = [
  ['smokeInput', 'INPUT'],
  ['smokeOutput', 'OUTPUT'],
  ['smokeUseNativeExport', 'USE_NATIVE'],
  ['smokeEncodingMode', 'ENCODING_MODE'],
  ['smokeShadowIntensity', 'SHADOW_INTENSITY'],
  ['smokeWebcamInput', 'WEBCAM_INPUT'],
  ['smokeWebcamShadow', 'WEBCAM_SHADOW'],
  ['smokeWebcamSize', 'WEBCAM_SIZE'],
  ['smokePipelineModel', 'PIPELINE'],
  ['smokeBackendPreference', 'BACKEND'],
  ['smokeRenderBackend', 'RENDER_BACKEND'],
  ['smokeMaxEncodeQueue', 'MAX_ENCODE_QUEUE'],
  ['smokeMaxDecodeQueue', 'MAX_DECODE_QUEUE'],
  ['smokeMaxPendingFrames', 'MAX_PENDING_FRAMES'],
  ['smokeProject', 'PROJECT'],
  ['smokeQuality', 'QUALITY'],
  ['smokeFps', 'FPS'],
]

export function buildEditorQuery(environment: NodeJS.ProcessEnv): URLSearchParams {
  const query = new URLSearchParams({ windowType: 'editor' })
  const copy = (key: string, value: string | undefined) => {
    // An empty string fails this test too, so a variable set to nothing leaves its key out just as
    // an unset one does.
    if (value) query.set(key, value)
  }
  copy('devOpenInput', environment.TAVRIX_DEV_OPEN_RECORDING_INPUT)
  copy('devOpenWebcam', environment.TAVRIX_DEV_OPEN_RECORDING_WEBCAM)
  if (environment.TAVRIX_SMOKE_EXPORT !== '1') return query
  query.set('smokeExport', '1')
  for (const [key, variable] of SMOKE_QUERY) {
    const value = environment[`TAVRIX_SMOKE_EXPORT_${variable}`]
    // The native export switch passes only as exactly '1'; 'yes' becomes undefined here and copy
    // then drops the key.
    copy(key, key === 'smokeUseNativeExport' && value !== '1' ? undefined : value)
  }
  return query
}

/** Of a page that is none of the application's own windows. */
export const addressOnPageServer = (path: string) => getPageOrigin() + path

export function pageAddress(kind: WindowKind): string {
  const query = kind === 'editor' ? buildEditorQuery(process.env) : new URLSearchParams({ windowType: kind })
  // Turning the query into text also encodes it: '/tmp/a b.mp4' goes out as %2Ftmp%2Fa+b.mp4.
  return `${getPageOrigin()}/?${query}`
}
