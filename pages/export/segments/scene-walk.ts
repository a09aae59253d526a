import type { RenderLayout } from '../../render/scene/layout'
import { composeScene, createSceneState, type SceneFrame, type SceneProject, type SceneSizes } from '../../render/scene/scene'
import type { OutputSlot } from '../output-grid'

/** Works out a film's frames in order. Those that somebody else draws are stepped over: camera and cursor have moved on by then. */
export class SceneWalk {
  private readonly project: SceneProject
  private readonly sizes: SceneSizes
  private readonly layout: RenderLayout
  private readonly frameRate: number
  private readonly slots: Iterator<OutputSlot, void>
  private readonly state = createSceneState()

  constructor(project: SceneProject, sizes: SceneSizes, layout: RenderLayout, slots: Iterator<OutputSlot, void>, frameRate: number) {
    this.project = project
    this.sizes = sizes
    this.layout = layout
    this.slots = slots
    this.frameRate = frameRate
  }

  /** @param takenMs when the picture that is shown was taken */
  at(frame: number, takenMs: number): SceneFrame {
    for (;;) {
      const slot = this.slots.next().value
      if (!slot) throw new Error(`The film has no frame ${frame}`)
      const isWanted = slot.frame === frame
      const moment = { timeMs: slot.sourceSec * 1000, playedMs: (slot.frame * 1000) / this.frameRate, ...(isWanted && { takenMs }) }
      const scene = composeScene(this.project, this.sizes, this.layout, this.state, moment)
      if (isWanted) return scene
    }
  }
}
