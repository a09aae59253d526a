/** Renders projects to pictures in a real browser: for tests, and for comparing the preview with exports. */
import { createReadStream, existsSync } from 'node:fs'
import { mkdtemp, rm, stat } from 'node:fs/promises'
import type { Server } from 'node:http'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import type { Browser, Page } from 'playwright-core'
import { chromium } from 'playwright-core'
import { createServer as createViteServer } from 'vite'
import { pictureKernels } from '../../workers/kernels/build-kernels'
import type { StillRequest } from './scene/page'

const root = resolve(import.meta.dirname, '../..')

/** Those of the application's own engine that matter to pictures. */
export const plainSwitches = [
  '--ignore-gpu-blocklist',
  '--enable-unsafe-webgpu',
  '--enable-gpu-rasterization',
  '--enable-unsafe-swiftshader',
  '--disable-gpu-memory-buffer-video-frames',
  ...(existsSync('/dev/dri') ? [] : ['--disable-gpu-compositing']),
  '--autoplay-policy=no-user-gesture-required',
]

/**
 * Let pages draw with WebGPU by the processor. Without being told where its own driver lies, the engine finds none on
 * most machines without a graphics card, or one whose canvases cannot be read back.
 */
export const softwareWebGpu = {
  switches: ['--enable-unsafe-webgpu', '--use-webgpu-adapter=swiftshader', '--use-angle=vulkan', '--enable-features=Vulkan', '--use-vulkan=swiftshader'],
  environment: { VK_ICD_FILENAMES: '/usr/lib/chromium/vk_swiftshader_icd.json' },
}

/** Serves local media as the application does: from another origin, in ranges. */
async function serveMedia(): Promise<{ urlOf: (file: string) => string; close: () => Promise<void> }> {
  const server = createServer(async (request, response) => {
    const file = new URL(request.url!, 'http://localhost').searchParams.get('path') ?? ''
    const size = await stat(file).then(({ size }) => size, () => null)
    response.setHeader('Access-Control-Allow-Origin', '*')
    response.setHeader('Access-Control-Expose-Headers', 'Content-Range, Content-Length, Accept-Ranges')
    response.setHeader('Access-Control-Allow-Headers', 'Range')
    if (request.method === 'OPTIONS') return response.writeHead(204).end()
    if (size === null) return response.writeHead(404).end()
    const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(request.headers.range ?? '') ?? []
    const start = Number(from ?? 0)
    const end = to ? Math.min(Number(to), size - 1) : size - 1
    response.writeHead(from ? 206 : 200, {
      'Accept-Ranges': 'bytes',
      'Content-Length': end - start + 1,
      'Content-Type': file.endsWith('.webm') ? 'video/webm' : 'video/mp4',
      ...(from && { 'Content-Range': `bytes ${start}-${end}/${size}` }),
    })
    return createReadStream(file, { start, end }).on('error', () => response.destroy()).pipe(response)
  })
  const port = await listen(server)
  return {
    urlOf: (file) => `http://127.0.0.1:${port}/video?path=${encodeURIComponent(file)}`,
    close: () => new Promise((done) => {
      server.close(() => done())
      server.closeAllConnections()
    }),
  }
}

const listen = (server: Server) =>
  new Promise<number>((done) => server.listen(0, '127.0.0.1', () => done((server.address() as AddressInfo).port)))

interface ServedPage {
  address: string
  close(): Promise<void>
}

async function serveScenePage(): Promise<ServedPage> {
  const cacheDir = await mkdtemp(join(tmpdir(), 'scene-pictures-'))
  const vite = await createViteServer({
    configFile: false,
    root: join(import.meta.dirname, 'scene'),
    publicDir: join(root, 'public'),
    cacheDir,
    logLevel: 'error',
    plugins: [react(), tailwindcss(), pictureKernels()],
    server: { port: 0, host: '127.0.0.1', hmr: false, watch: null, fs: { allow: [root] } },
    optimizeDeps: { include: ['pixi.js', 'pixi-filters/motion-blur', 'pixi-filters/zoom-blur', 'mediabunny', 'react', 'react-dom/client'] },
  })
  const close = async () => {
    await vite.close()
    await rm(cacheDir, { recursive: true, force: true })
  }
  try {
    await vite.listen()
    return { address: `http://127.0.0.1:${(vite.httpServer!.address() as AddressInfo).port}/`, close }
  } catch (error) {
    await close()
    throw error
  }
}

let served: Promise<ServedPage> | null = null
let users = 0

/** Bundling it takes longer than most tests: all that are open at the same time share it, and the last one ends it. */
async function shareScenePage(): Promise<ServedPage> {
  users += 1
  served ??= serveScenePage()
  const shared = served
  return {
    address: await shared.then(({ address }) => address),
    async close() {
      users -= 1
      if (users > 0) return
      served = null
      await (await shared).close()
    },
  }
}

export interface ScenePictures {
  page: Page
  browser: Browser
  /** The address of a local media file for the page. */
  urlOf(file: string): string
  /** One PNG for each time, in order of time. */
  renderStills(request: Omit<StillRequest, 'videoUrl'> & { video: string }): Promise<Buffer[]>
  close(): Promise<void>
}

export async function openScenePictures({
  switches = plainSwitches,
  environment = {},
  headless = true,
  viewport = { width: 1280, height: 800 },
}: {
  switches?: string[]
  environment?: NodeJS.ProcessEnv
  headless?: boolean
  viewport?: { width: number; height: number }
} = {}): Promise<ScenePictures> {
  const scene = await shareScenePage()
  const media = await serveMedia()
  let browser: Browser | null = null
  const close = async () => {
    await browser?.close()
    await media.close()
    await scene.close()
  }
  try {
    browser = await chromium.launch({
      executablePath: '/usr/bin/chromium',
      headless,
      env: { ...process.env, ...environment },
      args: [...(process.getuid?.() === 0 ? ['--no-sandbox'] : []), ...switches],
    })
    const page = await browser.newPage({ viewport })
    // Only a page that hangs takes longer, also on a busy machine.
    page.setDefaultTimeout(240_000)
    page.on('pageerror', (error) => console.error('[page]', error))
    page.on('console', (message) => {
      if (message.type() === 'error' || message.type() === 'warning') console.error('[page]', message.text())
    })
    await page.goto(scene.address)
    await page.waitForFunction(() => document.body.dataset.ready)
    return {
      page,
      browser,
      urlOf: media.urlOf,
      async renderStills({ video, ...request }) {
        const urls = await page.evaluate((still) => window.scenePictures.renderStills(still), { ...request, videoUrl: media.urlOf(video) })
        return urls.map((url) => Buffer.from(url.slice(url.indexOf(',') + 1), 'base64'))
      },
      close,
    }
  } catch (error) {
    await close()
    throw error
  }
}
