import { pageObjects } from '../shell/page-objects'

/** A temporary file of the host that grows piece by piece. */
export class HostFile {
  private readonly host: NonNullable<typeof pageObjects.appApi>
  private readonly streamId: string
  readonly path: string

  /** Not in a page that was opened outside the application. */
  static isAvailable(): boolean {
    return Boolean(pageObjects.appApi && 'openExportStream' in pageObjects.appApi)
  }

  static async open(extension: string): Promise<HostFile> {
    const host = pageObjects.appApi
    if (!host || !HostFile.isAvailable()) throw new Error('openExportStream IPC is unavailable in this environment')
    const { success, streamId, tempPath, error } = await host.openExportStream({ extension })
    if (!success || !streamId || !tempPath) throw new Error(error ?? 'Failed to open export stream')
    return new HostFile(host, streamId, tempPath)
  }

  private constructor(host: NonNullable<typeof pageObjects.appApi>, streamId: string, path: string) {
    this.host = host
    this.streamId = streamId
    this.path = path
  }

  /** Settles when the host has written the piece: a slow disk holds back whoever makes the next one. */
  async write(position: number, piece: Uint8Array<ArrayBuffer>): Promise<void> {
    const answer = await this.host.writeExportStreamChunk(this.streamId, position, piece)
    if (!answer.success) throw new Error(answer.error ?? 'Failed to write export chunk')
  }

  async close(): Promise<{ tempFilePath: string; bytesWritten: number }> {
    const { success, tempPath, bytesWritten, error } = await this.host.closeExportStream(this.streamId)
    if (!success || typeof tempPath !== 'string') throw new Error(error ?? 'Failed to close export stream')
    return { tempFilePath: tempPath, bytesWritten: typeof bytesWritten === 'number' ? bytesWritten : 0 }
  }

  /** The host deletes what has been written. */
  async abort(): Promise<void> {
    await this.host.closeExportStream(this.streamId, { abort: true }).catch(() => {})
  }
}
