import { chunkPlainText } from './text/plainText.ts'

/** Shows a text as it was written. Only the chunks near the screen are laid out. */
export function ChunkedPlainText({ text }: { text: string }) {
  return (
    <div dir="auto" className="wrap-anywhere whitespace-pre-wrap">
      {chunkPlainText(text).map((chunk, index) => (
        <div key={index} className="[contain-intrinsic-size:auto_1200px] [content-visibility:auto]">
          {chunk}
        </div>
      ))}
    </div>
  )
}
