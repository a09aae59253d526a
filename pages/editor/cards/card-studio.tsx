/*
 * Connects the studio dialog with the opened project. Settings come from the session's document
 * and go back through `session.change`, while the tab and the opening live in the `cardStudio`
 * store.
 */
import { useStore } from 'zustand'
import { useEditor, useSession } from '../editor'
import { downloadCard } from '../export/card-download'
import { frameRatio } from '../scene/edited-scene'
import { IntroOutroStudioDialog } from './intro-outro-studio-dialog'

/** The studio for the opened project's cards. */
export function CardStudio() {
  const { session, cardStudio } = useEditor()
  const { tab, openings } = useStore(cardStudio)
  const config = useSession((state) => state.document.introOutro)
  const ratio = useSession(({ document, videoSize }) => frameRatio(document, videoSize))
  // The dialog is open while both `openings` are equal, so it also closes when the session's value
  // moves on.
  const isCurrent = useSession((state) => state.openings === openings)
  return (
    <IntroOutroStudioDialog
      open={isCurrent}
      onClose={() => cardStudio.setState({ openings: null })}
      config={config}
      onChange={(introOutro) => session.change({ introOutro })}
      frameRatio={ratio}
      activeTab={tab}
      onTabChange={(next) => cardStudio.setState({ tab: next })}
      onDownloadSide={(band, run) => downloadCard(session, band, run)}
    />
  )
}
