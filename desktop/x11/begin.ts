/*
 * Claims the single instance, opens the ground, and returns a `start` that waits for the desktop
 * module and hands it that ground.
 */
import type { BeginDesktop } from '../desktop'
import { Ground } from './ground'
import { takeSingleInstance } from './system/single-instance'

/** What this file imports keeps the page engine waiting; the rest loads while the engine starts. */
export const beginDesktop: BeginDesktop = async (options) => {
  const instance = await takeSingleInstance(options.userDataDir, options.args ?? [], (screen) => {
    // Undefined leaves the screen unknown and adds no hint; an empty string counts as a virtual
    // one.
    const isElsewhere = screen !== undefined && screen !== (process.env.DISPLAY ?? '')
    const where = isElsewhere ? `, on ${screen ? `the screen "${screen}"` : 'a virtual screen'}; end it there to see it here` : ''
    console.log(`${options.name} is running already${where}.`)
  })
  if (!instance) return null
  try {
    const ground = await Ground.open(options)
    const rest = import('./x11-desktop')
    return {
      instance,
      start: async ({ theme } = {}) => (await rest).startDesktop({ ...options, theme }, ground),
    }
  } catch (error) {
    // Without this the claim would outlive the failed start.
    await instance.release()
    throw error
  }
}
