// Stands in for the avatar service, by key and by account: takes a voice and answers a clip of somebody who speaks it.
// `npm run service` starts it for development, beside the companion service's stand-in.

import { randomUUID } from 'node:crypto'
import { startStandIn, type Answer, type Route, type StandIn } from '../stand-in-service'
import { film, portraitOf, type Look, type Speech } from './people'
import { SignIns } from './sign-in'

/** Its address is for `TAVRIX_AVATAR_URL`. */
export interface AvatarService extends StandIn {
  /** For `HEYGEN_API_KEY`. */
  key: string
  /**
   * Gives access to the tokens while the service runs, for example to end a sign-in.
   */
  signIns: SignIns
  /** Whether a clip is being made. */
  isFilming(): boolean
}

const KEY = 'avatar-key'
const people: { id: string; name: string; looks: Look[] }[] = [
  { id: 'group-ada', name: 'Ada', looks: [{ id: 'ada-office', name: 'Office', shirt: '#3050A0' }, { id: 'ada-red', name: 'Red', shirt: '#A03040' }] },
  { id: 'group-tom', name: 'Tom', looks: [{ id: 'tom-studio', name: 'Studio', shirt: '#606870' }] },
]

/**
 * `bytes` is there only once the status is "completed". `isSeenThrough` is fixed at the start and
 * later decides between WebM and MP4 as the content type.
 */
type Clip = { status: 'processing' | 'completed' | 'failed'; bytes?: Buffer; isSeenThrough: boolean }

interface GenerateBody {
  video_inputs: { character: { talking_photo_id?: string; avatar_id?: string }; voice: { audio_asset_id: string }; background: { value: string } }[]
}

interface ToolCall { id?: number; method: string; params: { name: string; arguments: Record<string, string>; protocolVersion: string } }

/**
 * Assets, clips and sign-ins live in memory and belong to this one service, so two that run side
 * by side share nothing but the list of people.
 */
export async function startAvatarService(options?: { port?: number }): Promise<AvatarService> {
  const assets = new Map<string, Buffer>()
  const clips = new Map<string, Clip>()
  // Set while the routes are built, and read again for the returned object after `startStandIn`
  // has settled.
  let signIns!: SignIns

  // `address` is a function, and nothing calls it while the routes are built, only when a request
  // is handled.
  const service = await startStandIn((address) => {
    signIns = new SignIns(address)
    const portraitAt = (look: Look) => `${address()}/portraits/${look.id}`
    // Voices and photos go into the same map; only the id that comes back tells them apart.
    const keep = (bytes: unknown) => {
      const id = randomUUID()
      assets.set(id, bytes as Buffer)
      return id
    }
    /** The clip is ready after a while. */
    const start = (lookId: string | undefined, audioId: string, background: Speech['background']): string | null => {
      const sound = assets.get(audioId)
      // Null means that no sound is stored under this id. The route by key turns it into a 400,
      // the tool passes it on as `video_id`.
      if (!sound) return null
      const id = randomUUID()
      const clip: Clip = { status: 'processing', isSeenThrough: background === null }
      clips.set(id, clip)
      // The id of an uploaded photo is not among the looks, so such a clip shows the drawn person
      // in the default shirt.
      const look = people.flatMap(({ looks }) => looks).find((each) => each.id === lookId)
      // Not awaited: the request is answered at once with an id while the clip is "processing".
      // The result is written into the same object that the map holds, so the next status request
      // sees it. A failed film becomes a status and no unhandled rejection.
      film({ sound, shirt: look?.shirt ?? '#308050', background }).then(
        (bytes) => Object.assign(clip, { status: 'completed', bytes }),
        () => Object.assign(clip, { status: 'failed' }),
      )
      return id
    }
    // An unknown id reads as "failed". The URL stays undefined until the bytes are there.
    const clipAt = (id: string) => ({ status: clips.get(id)?.status ?? 'failed', video_url: clips.get(id)?.bytes && `${address()}/clips/${id}` })

    const byKey = (route: Route): Route => (request, ...ids) =>
      request.headers['x-api-key'] === KEY ? route(request, ...ids) : { status: 401, error: 'Unauthorized' }

    // What a signed-in account can call. These tools work on the same assets and clips as the
    // routes by key.
    const tools: Record<string, (given: Record<string, string>) => unknown> = {
      get_current_user: () => ({ email: 'ada@example.com', subscription: { plan: 'creator', credits: { premium_credits: { remaining: 120 } } } }),
      // Only hands out an id and where to send the bytes. The sound exists once the PUT to that
      // URL has arrived, so a video asked for before that gets a null id.
      create_asset_upload: () => {
        const id = randomUUID()
        return { asset_id: id, upload_url: `${address()}/uploads/${id}` }
      },
      complete_asset_upload: () => ({}),
      // Asking for WebM means a transparent ground; everything else gets a dark colour and becomes
      // an MP4.
      create_video_from_avatar: ({ avatarId, audioAssetId, outputFormat }) => ({ video_id: start(avatarId, audioAssetId!, outputFormat === 'webm' ? null : '#101014') }),
      get_video: ({ videoId }) => clipAt(videoId!),
    }

    return {
      ...signIns.routes,
      'GET /v2/avatar_group.list': byKey(() => ({ data: { avatar_group_list: people.map(({ id, name, looks }) => (
        { id, name, num_looks: looks.length, preview_image: portraitAt(looks[0]!), group_type: 'PUBLIC' })) } })),
      'GET /v2/avatar_group/:id/avatars': byKey((_request, id) => ({ data: { avatar_list: people.find((group) => group.id === id)?.looks.map((look) => (
        { id: look.id, name: look.name, image_url: portraitAt(look), status: 'completed' })) ?? [] } })),
      'GET /portraits/:id': (_request, id) => {
        const look = people.flatMap(({ looks }) => looks).find((each) => each.id === id)
        return look ? { content: portraitOf(look), headers: { 'content-type': 'image/svg+xml' } } : { status: 404 }
      },
      'POST /v1/asset': byKey(({ body }) => ({ data: { id: keep(body) } })),
      'POST /v1/talking_photo': byKey(({ body }) => ({ data: { talking_photo_id: keep(body) } })),
      'POST /v2/video/generate': byKey(({ body }): Answer => {
        // Only the first input is filmed. If it names both kinds of character, the talking photo
        // goes first.
        const [{ character, voice, background }] = (body as GenerateBody).video_inputs as [GenerateBody['video_inputs'][0]]
        const id = start(character.talking_photo_id ?? character.avatar_id, voice.audio_asset_id, background.value)
        return id ? { data: { video_id: id } } : { status: 400, error: 'No such audio' }
      }),
      'GET /v1/video_status.get': byKey(({ query }) => ({ data: clipAt(query.get('video_id') ?? '') })),
      'GET /clips/:id': (_request, id) => {
        const { bytes, isSeenThrough } = clips.get(id) ?? {}
        // A clip that is unknown, unfinished or failed has no bytes, so all three answer 404.
        return bytes ? { content: bytes, headers: { 'content-type': isSeenThrough ? 'video/webm' : 'video/mp4' } } : { status: 404 }
      },
      'PUT /uploads/:id': ({ body }, id) => {
        assets.set(id, body as Buffer)
        return { data: {} }
      },
      'GET /mcp/v1/': () => ({ status: 405 }),
      'POST /mcp/v1/': (request) => {
        if (!signIns.isSignedIn(request)) return { status: 401, error: 'Sign in' }
        const { id, method, params } = request.body as ToolCall
        // In JSON-RPC a message without an id is a notification: it is accepted and gets no
        // result.
        if (id === undefined) return { status: 202 }
        // A tool's answer travels as JSON text inside the JSON of the reply, so a client has to
        // parse twice.
        const result = method === 'initialize'
          ? { protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'avatars', version: '1' } }
          : { content: [{ type: 'text', text: JSON.stringify(tools[params.name]!(params.arguments)) }] }
        return { content: JSON.stringify({ jsonrpc: '2.0', id, result }), headers: { 'content-type': 'application/json' } }
      },
    }
  }, options)
  // Looks at the clips anew with each call: true from the start of a film until it has succeeded
  // or failed.
  return { ...service, key: KEY, signIns, isFilming: () => [...clips.values()].some(({ status }) => status === 'processing') }
}
