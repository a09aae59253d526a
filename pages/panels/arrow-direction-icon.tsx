import type { ArrowDirection } from '../model/annotation'
import { arrowBoxSide, arrowFigurePaths } from '../render/overlays/annotation-arrow'

/** The arrow as it is drawn over the video. */
export const ArrowDirectionIcon = ({ direction }: { direction: ArrowDirection }) => (
  <svg aria-hidden viewBox={`0 0 ${arrowBoxSide} ${arrowBoxSide}`} className="size-7" fill="none" stroke="currentColor" strokeWidth={7} strokeLinecap="round" strokeLinejoin="round">
    <path d={arrowFigurePaths[direction].join(' ')} />
  </svg>
)
