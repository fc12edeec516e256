import type { TimelineEntry } from '../../threads/projection/timelineEntries.ts'
export function timelineRowFixedHeight(..._: [unknown, TimelineEntry, ...unknown[]]): number | undefined {
  return undefined
}
