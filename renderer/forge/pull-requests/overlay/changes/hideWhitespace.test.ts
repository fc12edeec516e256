/*
 * Checks that white space changes are folded into unchanged lines, that the counts fit, and that
 * the line matching falls back to equal indexes for long input.
 */
import { expect, it } from 'vitest'
import { hideWhitespaceInPatch, lcsPairs } from './hideWhitespace.ts'

const header = '--- a/x\n+++ b/x\n'

it('ignores whitespace changes, and removes hunks that contain nothing else', () => {
  const patch = `${header}@@ -1,4 +1,5 @@ function a() {
 a
-  b
-c
+    b
+ new
+C
 d
@@ -20 +21 @@
-e f
+e  f
\\ No newline at end of file
`
  // Seven changed lines become three, because `b` and `e f` each fold a removed and an added line
  // into one: (7 - 3) / 2 = 2 hidden.
  expect(hideWhitespaceInPatch(patch)).toEqual({
    patch: `${header}@@ -1,4 +1,5 @@ function a() {\n a\n     b\n-c\n+ new\n+C\n d\n`,
    hiddenLines: 2,
    remainingChanges: 3,
    whitespaceOnly: false,
  })
})

it('reports that a patch changes only whitespace', () => {
  const patch = `${header}@@ -1,2 +1,2 @@\n-a\n-b\n+ a\n+ b`
  expect(hideWhitespaceInPatch(patch)).toMatchObject({
    hiddenLines: 2,
    remainingChanges: 0,
    whitespaceOnly: true,
  })
})

it.each([
  ['without hunks', 'diff --git a/x b/x\nBinary files differ'],
  ['without whitespace changes', `${header}@@ -1 +1 @@\n-a\n+b\n`],
])('hides nothing in a patch %s', (_name, patch) => {
  expect(hideWhitespaceInPatch(patch)).toMatchObject({ patch, hiddenLines: 0, whitespaceOnly: false })
})

it('in long texts, compares each line only with the one that has the same line number, to save memory', () => {
  // 1500 * 1500 cells exceed the limit of 1,000,000. Shifted by one, no line equals the one at its
  // index.
  const lines = Array.from({ length: 1500 }, (_, index) => String(index))
  expect(lcsPairs(lines, lines)).toHaveLength(1500)
  expect(lcsPairs(lines, lines.slice(1))).toEqual([])
})
