/*
 * Presents one saved project as a card with its thumbnail, or "No preview" while there is no
 * picture address. Opening and deleting are left to the callbacks.
 */
import type { ProjectListEntry } from '../../bridge/records'
import { useMediaUrl } from '../media/use-media-url'
import { Card } from './card'

export interface ProjectCardProps {
  project: ProjectListEntry
  onOpen: () => void
  onDelete: () => void
}

export function ProjectCard({ project, onOpen, onDelete }: ProjectCardProps) {
  // The time of the last change goes along with the path, so the hook sees a new argument even
  // when a saved project keeps its thumbnail path.
  const preview = useMediaUrl(project.thumbnailPath, project.updatedAt)
  return (
    <Card
      label={`Open project ${project.name}`}
      deleteLabel={`Delete project ${project.name}`}
      onOpen={onOpen}
      // Files elsewhere are the user's own affair; the host deletes none of them.
      onDelete={project.isInProjectsDirectory ? onDelete : undefined}
      below={<p className="mt-2 truncate px-0.5 font-medium" title={project.name}>{project.name}</p>}
    >
      {preview
        ? <img src={preview} crossOrigin="anonymous" alt="" className="size-full object-cover" />
        : <span className="grid size-full place-items-center text-xs text-faint-foreground">No preview</span>}
    </Card>
  )
}
