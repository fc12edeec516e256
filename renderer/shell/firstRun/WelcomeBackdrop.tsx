import type { PointerEvent, ReactNode } from 'react'

const CODE_WALL = `export function ThreadList({ project }) {
  const threads = useThreads(project.id)
  return threads.map((thread) => (
    <Row key={thread.id} status={thread.status}>
      {thread.title}
    </Row>
  ))
}

class Supervisor {
  #workers = new Map()

  async start(task) {
    const worker = await spawn(task.agent)
    this.#workers.set(task.id, worker)
    for await (const step of worker.run(task)) {
      if (step.asks) await this.ask(step)
      else this.show(step)
    }
    return this.review(task)
  }

  stop(task) {
    this.#workers.get(task.id)?.end()
  }
}

`.repeat(12)

/** The background of the screens before the workspace. Its content is centred, and scrolls if needed. */
export function WelcomeBackdrop({ children }: { children: ReactNode }) {
  return (
    <div className="relative size-full bg-content" onPointerMove={followPointer}>
      <div aria-hidden data-text={CODE_WALL} className="quorvane-code-wall" />
      <div className="relative flex size-full flex-col items-center justify-center-safe gap-6 overflow-y-auto px-6 pt-[max(1.5rem,env(safe-area-inset-top))] pb-[max(1.5rem,env(safe-area-inset-bottom))]">
        {children}
      </div>
    </div>
  )
}

/**
 * Makes the decorative code in the background visible around the mouse. Needs no throttling, because browsers
 * send this event once per frame. The CSS variables are set only on the code, so that the browser doesn't
 * restyle the whole page.
 */
function followPointer({ pointerType, currentTarget, clientX, clientY }: PointerEvent): void {
  if (pointerType !== 'mouse') return
  const { style } = currentTarget.firstElementChild as HTMLElement
  style.setProperty('--pointer-x', `${clientX}px`)
  style.setProperty('--pointer-y', `${clientY}px`)
}
