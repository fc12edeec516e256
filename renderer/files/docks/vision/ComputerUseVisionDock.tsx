/*
 * Renders the latest snapshot of an agent's view as a dock, with an enlarged copy in a modal and a
 * button for a picture-in-picture window. Snapshots arrive as props, and the parent owns the
 * collapsed state. Whether the small window is open is kept outside React in
 * `visionPictureInPicture.ts`, so the buttons in the dock header and in the modal title agree.
 */
import { Globe, Monitor, PictureInPicture2 } from 'lucide-react'
import { useState, useSyncExternalStore } from 'react'
import type { AgentVisionSnapshot } from '../../../contracts/records/threads/agentVision.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { ThreadDock, ThreadDockBody } from '../../../thread-pane/docks/kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../../../thread-pane/docks/kit/ThreadDockHeader.tsx'
import {
  ThreadDockCollapseButton,
  ThreadDockIconButton,
} from '../../../thread-pane/docks/kit/ThreadDockIconButton.tsx'
import { DOCK_TITLES } from '../dockTitles.ts'
import { visionActionLabel } from './visionActionLabel.ts'
import {
  isVisionPictureInPictureActive,
  subscribeVisionPictureInPicture,
  toggleVisionPictureInPicture,
} from './visionPictureInPicture.ts'

type Props = {
  thread: Thread
  vision: AgentVisionSnapshot
  collapsed: boolean
  onCollapsedChange: (collapsed: boolean) => void
}

/** Shows the screen or web page that the agent is controlling. */
export function ComputerUseVisionDock({ thread, vision, collapsed, onCollapsedChange }: Props) {
  // Independent of `collapsed`: the modal is rendered outside the collapsible body, so collapsing
  // the dock doesn't close it.
  const [isEnlarged, setEnlarged] = useState(false)
  const isComputer = vision.source === 'computer'
  const source = isComputer ? t('Computer') : t('Browser')
  const SourceIcon = isComputer ? Monitor : Globe
  const title = t(DOCK_TITLES.vision)
  const noPicture = <p className="text-muted">{t('There is no image yet.')}</p>
  // Positioned absolutely so that the picture's size can't change its frame. A 4:3 picture in the
  // 16:9 button is shown whole, with empty bars at its sides.
  const picture = vision.image && (
    <img
      src={vision.image}
      alt={t("The agent's view")}
      draggable={false}
      className="absolute inset-0 size-full object-contain"
    />
  )
  return (
    <ThreadDock placement="right" collapsed={collapsed} ariaLabel={title}>
      <ThreadDockHeader
        icon={
          <span role="img" aria-label={source} title={source}>
            <SourceIcon className="size-3.5 text-muted" />
          </span>
        }
        title={title}
        actions={
          <>
            <VisionStatus vision={vision} source={source} />
            <PictureInPictureButton thread={thread} vision={vision} />
            <ThreadDockCollapseButton
              collapsed={collapsed}
              label={t(collapsed ? 'Expand {title}' : 'Collapse {title}', { title })}
              onPress={() => onCollapsedChange(!collapsed)}
            />
          </>
        }
      />
      {!collapsed && (
        <ThreadDockBody padding="media">
          <button
            type="button"
            aria-label={t('View the image at full size')}
            disabled={!picture}
            className="relative grid aspect-video w-full place-items-center overflow-hidden rounded-md bg-default -outline-offset-2 outline-focus focus-visible:outline-2"
            onClick={() => setEnlarged(true)}
          >
            {picture ?? noPicture}
          </button>
        </ThreadDockBody>
      )}
      <Modal
        isOpen={isEnlarged}
        size="cover"
        title={
          <span className="flex items-center gap-2">
            {source}
            <PictureInPictureButton thread={thread} vision={vision} />
          </span>
        }
        onOpenChange={setEnlarged}
      >
        <div className="relative grid h-[75dvh] place-items-center">{picture ?? noPicture}</div>
      </Modal>
    </ThreadDock>
  )
}

/**
 * An error replaces the action label, and the pulsing dot shows only while a call runs. For
 * example, a running `press_some_key` gives the dot and "Pressing a key".
 */
function VisionStatus({ vision, source }: { vision: AgentVisionSnapshot; source: string }) {
  return (
    <span role="status" className="flex min-w-0 items-center gap-1.5 text-muted">
      {vision.status === 'running' && (
        <span aria-hidden className="size-1.5 animate-pulse rounded-full bg-accent" />
      )}
      <span className="sr-only">{`${source}: `}</span>
      <span className="truncate">
        {vision.status === 'error' ? t("That didn't work") : t(visionActionLabel(vision.toolName))}
      </span>
    </span>
  )
}

function PictureInPictureButton({ thread, vision }: Pick<Props, 'thread' | 'vision'>) {
  const [isPending, setPending] = useState(false)
  // The small window is identified by this pair, so the active check and the toggle must use the
  // same one. A local thread "a" without remote ids gives the key `[null,"a"]`.
  const owner = [thread.remoteServerId, thread.remoteId ?? thread.id] as const
  // The snapshot is a boolean, so React can compare it by value although the callback is new on
  // each render.
  const isActive = useSyncExternalStore(subscribeVisionPictureInPicture, () =>
    isVisionPictureInPictureActive(...owner),
  )
  // The small window gets its later frames only from the host's stream, so the button is hidden
  // without stream version 1. This return must stay below the hooks, which have to run in the same
  // order on each render.
  if (!document.pictureInPictureEnabled || vision.streamVersion !== 1) return null
  const toggle = async () => {
    setPending(true)
    // The rejection is handled here, so the pending state is also cleared after a failure. If a
    // newer toggle stopped this video while it was starting, the promise resolves and no message
    // appears.
    await toggleVisionPictureInPicture(...owner, vision).catch(() =>
      toast.danger(t("The browser couldn't open the small window. Try again.")),
    )
    setPending(false)
  }
  // An active button stays enabled without a picture, so that the user can still close the window.
  return (
    <ThreadDockIconButton
      label={isActive ? t('Close the small window') : t('Show in a small window')}
      ariaPressed={isActive}
      isDisabled={!vision.image && !isActive}
      isPending={isPending}
      onPress={() => void toggle()}
    >
      <PictureInPicture2 aria-hidden />
    </ThreadDockIconButton>
  )
}
