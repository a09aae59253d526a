// A host that does nothing but save a project, over and over, until it is killed. Run with TAVRIX_USER_DATA_DIR set.

import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Desktop } from '../desktop/desktop'
import { saveProjectFileNamed, saveRecordingProject } from '../host/library/save-project'
import { useDesktop } from '../host/running-desktop'

// Only `windows` exists on this desktop, so a save that reaches for anything else on it throws.
useDesktop({ windows: () => [] } as unknown as Desktop)
const video = `${process.env.TAVRIX_USER_DATA_DIR}/take.mp4`
const file = { path: `${process.env.TAVRIX_USER_DATA_DIR}/recordings/Projects/Project.tavrix` }
mkdirSync(dirname(file.path), { recursive: true })
writeFileSync(video, '')
for (let turn = 0; ; turn++) {
  // The filling's length changes each turn and wraps: 7,919 characters in turn 1, 395,950 in turn
  // 50, 3,869 in turn 51. `end` stands last in the object.
  const project = { version: 1, projectId: 'p', videoPath: video, editor: { turn, filling: 'x'.repeat((turn * 7919) % 400_000) }, end: true }
  const answers = await Promise.all([saveProjectFileNamed(project, 'Project', 'data:image/png;base64,AA', file), saveRecordingProject(video, project)])
  if (answers.some((answer) => !answer.success)) throw new Error(`A save failed: ${JSON.stringify(answers)}`)
  // Printed only once the first two saves have succeeded, so a reader of the output knows that
  // saving works.
  if (turn === 0) process.stdout.write('saving\n')
}
