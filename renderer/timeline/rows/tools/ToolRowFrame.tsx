/*
 * Lays out a step's line and, if it has a body, the disclosure around it. CompactToolTitle shows
 * the title either whole or as a prefix with a path or other subject, and the outcome follows
 * behind a separator. Hovering over or focusing the row measures whether the text is cut off, and
 * only then is the full title offered. The cleaning functions at the end keep titles on one line.
 */
import { CircleAlert, type LucideIcon } from 'lucide-react'
import { useState, type ReactNode, type SyntheticEvent } from 'react'
import { Focusable } from 'react-aria-components/Tooltip'
import { PathLabel } from '../../../frame/controls/PathLabel.tsx'
import { Tooltip } from '../../../frame/controls/Tooltip.tsx'
import { t } from '../../../frame/text/t.ts'
import { toProjectRelativeLabel } from '../../chatPaths.ts'
import type { ToolTitle } from '../../../state/conversation/projection/tools/toolTitle.ts'
import { useItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { LINE, LINE_BODY, LineButton, LineIcon, LineSeparator } from '../RowLine.tsx'
import { ShimmerLabel } from '../ShimmerLabel.tsx'

type TitleProps = { title: string; titleParts?: ToolTitle['parts']; isRunning?: boolean }

type Props = TitleProps & {
  icon: LucideIcon
  rightLabel?: ReactNode
  hasBody?: boolean
  isExpanded: boolean
  onToggle: () => void
  /** The step's details, mounted only while the row is open. */
  children?: ReactNode
}

/** The line of a step, with an icon, a title and its outcome. Expands to the step's details. */
export function ToolRowFrame(props: Props) {
  const { icon, title, titleParts, isRunning, rightLabel, hasBody = true, isExpanded } = props
  // Measured on demand, because whether the text fits depends on the current width of the row.
  const [isCut, setCut] = useState(false)
  function measure({ currentTarget }: SyntheticEvent<HTMLElement>): void {
    // Finds the whole title or, if it is in parts, the subject, because the prefix is never
    // truncated.
    const text = currentTarget.querySelector('[data-row-title] .truncate')
    // The browser rounds both widths, so a difference of 1px doesn't count: 201 against 200 fits,
    // 202 is cut. File paths are left out because ProjectPathLabel gives its label the full path
    // as a title.
    setCut(!titleParts?.filePath && text !== null && text.scrollWidth > text.clientWidth + 1)
  }
  const line = (
    <>
      <LineIcon icon={icon} />
      <CompactToolTitle title={title} titleParts={titleParts} isRunning={isRunning} />
      <ToolRowRightLabel>{rightLabel}</ToolRowRightLabel>
    </>
  )
  // A row without details isn't a button and can't be focused, so it uses the native title instead
  // of the Tooltip.
  if (!hasBody) {
    return (
      <div className={LINE} title={isCut ? title : undefined} onPointerEnter={measure}>
        {line}
      </div>
    )
  }
  return (
    <div onPointerOver={measure} onFocus={measure}>
      <Tooltip
        content={
          titleParts
            ? `${cleanToolTitle(titleParts.prefix)} ${cleanSubject(titleParts.path)}`
            : cleanToolTitle(title)
        }
        delay={300}
        isDisabled={!isCut}
        className="max-w-[80vw] wrap-anywhere"
      >
        <Focusable>
          <LineButton isExpanded={isExpanded} onClick={props.onToggle}>
            {line}
          </LineButton>
        </Focusable>
      </Tooltip>
      {isExpanded && <div className={LINE_BODY}>{props.children}</div>}
    </div>
  )
}

/**
 * filePath has three cases: true shows a path label, false shows the subject in monospace, and
 * undefined, when there are no parts, shows the title alone. That is why the second check compares
 * with false.
 */
export function CompactToolTitle({ title, titleParts, isRunning = false }: TitleProps) {
  return (
    <span data-row-title className="flex min-w-0 items-baseline gap-1">
      <ShimmerLabel isRunning={isRunning} className={titleParts ? 'shrink-0 whitespace-nowrap' : 'truncate'}>
        {cleanToolTitle(titleParts?.prefix ?? title)}
      </ShimmerLabel>
      {titleParts?.filePath && <ProjectPathLabel path={titleParts.path} />}
      {titleParts?.filePath === false && (
        <span className="truncate font-mono text-[0.95em]">{cleanSubject(titleParts.path)}</span>
      )}
    </span>
  )
}

/** Shows a path relative to the project. Agents write full paths, which mostly have the same beginning. */
export function ProjectPathLabel({ path }: { path: string }) {
  const location = useItemMarkdownContext()?.projectLocation
  // Without a known project location, the path is shown as it was given.
  return (
    <PathLabel
      path={location ? toProjectRelativeLabel(path, location) : path}
      title={path}
      className="gap-1.5"
    />
  )
}

export function ToolRowRightLabel({ children }: { children: ReactNode }) {
  // Callers may pass undefined or false. Returning early then keeps a separator from standing at
  // the end of the line with nothing behind it.
  if (!children) return null
  return (
    <>
      <LineSeparator />
      <span className="flex shrink-0 items-center gap-1 whitespace-nowrap tabular-nums">{children}</span>
    </>
  )
}

export function FailureMark({ note }: { note?: string }) {
  // With a note, the visible text needn't say that the step failed, so the icon says it to screen
  // readers. Without one, the text is already "Failed" and a label would repeat it.
  return (
    <span className="flex items-center gap-1 text-danger-soft-foreground">
      <LineIcon icon={CircleAlert} {...(note && { role: 'img', 'aria-label': t('Failed') })} />
      {note ?? t('Failed')}
    </span>
  )
}

/** Returns a title on one line, without the backticks that agents put around what they quote. */
const cleanToolTitle = (title: string) => onOneLine(title.replace(/(^|\s)`([^`]+)`(?=\s|$)/g, '$1$2'))

/**
 * Removes backticks only if they enclose the whole text. Inside a command, they are part of the shell's
 * syntax.
 */
const cleanSubject = (subject: string) => onOneLine(subject.replace(/^\s*`([^`]+)`\s*$/, '$1'))

/**
 * Turns line breaks and runs of spaces into single spaces, so "a\n  b " becomes "a b".
 */
const onOneLine = (text: string) => text.replace(/\s+/g, ' ').trim()
