/** The panel of the rail's "Avatar". */
export function AvatarView() {
  return null
}
