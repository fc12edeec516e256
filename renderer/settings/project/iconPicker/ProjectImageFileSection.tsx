/*
 * Shows the images that the host finds in a project as a group of toggle buttons. The list is
 * loaded by project location, each path is turned into a URL, and a pressed path goes to `onPick`,
 * so storing the choice is left to the caller. Each cell reads the dimensions of its image once
 * the browser has loaded it, and adds them to its tooltip.
 */
import { useState } from 'react'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { projectIconFileUrl } from '../../../projects/icons/useProjectIconElement.tsx'
import { callHost } from '../../../runtime/bridge.ts'
import { IconSection } from './IconSection.tsx'

type Props = {
  project: Project
  isHidden: boolean
  /**
   * Compared with the listed paths as plain text, so it must have the same form as they do.
   * Undefined selects none.
   */
  selectedPath: string | undefined
  onPick: (path: string) => void
}

/** Offers the images in the project's folder as its icon. */
export function ProjectImageFileSection({ project, isHidden, selectedPath, onPick }: Props) {
  const projectLocation = project.location
  // If the list can't be loaded, the user can still choose a glyph or use the file dialog.
  const { value: paths = [] } = useLoaded([projectLocation], () =>
    callHost('listProjectIconFiles', { projectLocation }),
  )
  // Must stay below `useLoaded`, because React needs the same hooks on each render. The list is
  // also empty until it has loaded, so the section's title never stands above nothing.
  if (isHidden || paths.length === 0) return null
  return (
    <IconSection title={t('In this project')}>
      {paths.map((path) => {
        // A path without a URL gets no cell, because the `url &&` below then renders nothing.
        const url = projectIconFileUrl(project, path)
        return (
          url && (
            <ProjectImageFileCell
              key={path}
              path={path}
              url={url}
              isSelected={path === selectedPath}
              onPress={() => onPick(path)}
            />
          )
        )
      })}
    </IconSection>
  )
}

function ProjectImageFileCell({
  path,
  url,
  isSelected,
  onPress,
}: {
  path: string
  url: string
  isSelected: boolean
  onPress: () => void
}) {
  // Empty until the image has loaded, and afterwards too if its natural width is 0. An image of 64
  // by 32 pixels gives `64 × 32`.
  const [size, setSize] = useState('')
  return (
    <IconButton
      label={path}
      tooltip={
        <>
          {path}
          <span className="block">{size}</span>
        </>
      }
      isActive={isSelected}
      aria-pressed={isSelected}
      className="size-8 aria-pressed:bg-default-soft-hover"
      onPress={onPress}
    >
      <img
        src={url}
        alt=""
        draggable={false}
        className="size-5 object-contain"
        onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
          naturalWidth > 0 && setSize(`${naturalWidth} × ${naturalHeight}`)
        }
      />
    </IconButton>
  )
}
