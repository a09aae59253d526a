// A share in the network whose server has gone never answers, and whoever asks it from here holds one of the four threads by
// which all files are read: soon the whole application stands still. So another program asks first.

import { runProgram } from '../../desktop/run-program'
import { isPathInside } from '../media/recording-files'
import { USER_DATA_DIR } from '../storage/folders'
import { readOrNothing } from '../storage/process-mark'

/** The disks of a share that sleeps begin to turn one after the other. */
const ANSWER_LIMIT_MS = 20_000
const KNOWN_FOR_MS = 2000

/** Most machines have none, and need not ask. Every system has one below /proc that is no share. */
const hasShares = () => /^\S+ (?!\/proc\/)\S+ (nfs4?|cifs|smb3|autofs|fuse|fuse\.(sshfs|rclone)) /m.test(readOrNothing('/proc/self/mounts'))

const answers = new Map<string, Promise<boolean>>()

/** Whether a folder's disk says anything, be it that there is no such folder. */
export async function isAnswering(folder: string): Promise<boolean> {
  if (isPathInside(folder, USER_DATA_DIR) || !hasShares()) return true
  for (const [asked, answer] of answers) {
    // Below a folder that answers there may be another disk.
    if (isPathInside(folder, asked) && (asked === folder || !(await answer))) return answer
  }
  // What `stat` asks for may be known here although nobody answers any more.
  const asking = runProgram('ls', ['-f', folder]).then(() => true, () => true)
  const answer = Promise.race([asking, new Promise<boolean>((resolve) => setTimeout(resolve, ANSWER_LIMIT_MS, false))])
  answers.set(folder, answer)
  // A silent one is not asked again before it has answered after all.
  void asking.then(() => setTimeout(() => answers.delete(folder), KNOWN_FOR_MS))
  return answer
}
