/*
 * Draws a short upright line with some room on both sides.
 */
import { Separator } from '../../shell/ui/separator'

export const BarSeparator = () => <Separator orientation="vertical" className="mx-1 h-5" />
