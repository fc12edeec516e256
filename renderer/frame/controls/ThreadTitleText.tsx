/** Matches a command such as `/review`, but not a path such as `/etc/hosts`. */
const COMMAND = /(?<=^|\s)(\/[a-z][\w:-]*)(?=\s|$)/i

/** A thread's title. Slash commands look the same as in the composer. */
export function ThreadTitleText({ title }: { title: string }) {
  return title.split(COMMAND).map((piece, index) =>
    index % 2 === 0 ? (
      piece
    ) : (
      <span key={index} className="quorvane-slash-chip__name rounded-sm bg-default-soft-hover px-1 py-px">
        {piece}
      </span>
    ),
  )
}
