/*
 * Turns written conversations into scripts for the practice agent. Each turn is a prompt followed
 * by the steps that answer it, and small helpers build the tool calls among those steps. All turns
 * are built once when the module loads, so the tool call ids depend on the order of the code here.
 * At the end, both conversations are merged into one object with the prompts as keys, so a prompt
 * must be unique across both.
 */
import type { SessionUpdate } from '@agentclientprotocol/sdk/unstable'
import type { ScriptStep } from '../../host/agents/practice/script.ts'

/* Conversations as real agents have them: long tool results, and text that looks like markup. */

type Talk = readonly (readonly [prompt: string, ...steps: ScriptStep[]])[]

/**
 * Shared by all tool calls, so that no two get the same id. The first is `toolu_1`, and the long
 * conversation starts at `toolu_3`, after the two calls in `BUTTON_TALK`.
 */
let calls = 0

/**
 * Returns a tool call in the three steps in which real agents report it: first without its input, then with
 * the input, and at last with the result, which they send twice (`rawOutput` and `content`).
 */
function call(
  name: string,
  kind: 'read' | 'execute' | 'search',
  title: string,
  input: object,
  output: string,
) {
  const toolCallId = `toolu_${(calls += 1)}`
  // The three updates belong together by their `toolCallId`. The title is at first only the tool's
  // name, and the second update replaces it. The `content` wraps the output in a code fence, so an
  // output with three backticks on a line of its own would end the block early.
  const updates: SessionUpdate[] = [
    {
      sessionUpdate: 'tool_call',
      toolCallId,
      name,
      title: name,
      kind,
      status: 'pending',
      rawInput: {},
      content: [],
    },
    { sessionUpdate: 'tool_call_update', toolCallId, title, rawInput: input },
    {
      sessionUpdate: 'tool_call_update',
      toolCallId,
      status: 'completed',
      rawOutput: output,
      content: [{ type: 'content', content: { type: 'text', text: `\`\`\`console\n${output}\n\`\`\`` } }],
    },
  ]
  // `satisfies` checks the object but keeps its exact type, in which `updates` is known to exist.
  return { updates } satisfies ScriptStep
}

const bash = (command: string, output: string) => call('Bash', 'execute', command, { command }, output)
const read = (path: string, content: string) =>
  call('Read', 'read', `Read ${path}`, { file_path: path }, content)
const grep = (pattern: string, output: string) =>
  call('Grep', 'search', `grep "${pattern}"`, { pattern, glob: '**/*.test.ts' }, output)

/** A tool result that is so long that the timeline only loads it when the user opens its row. */
const LONG_OUTPUT = Array.from(
  { length: 420 },
  (_, index) =>
    `src/modules/m${String(index).padStart(3, '0')}/index.ts(${index + 1},7): error TS2322: Type 'string | undefined' is not assignable to type 'Array<string>'.`,
).join('\n')

/**
 * The Chinese answer mentions 420 type errors, which is the number of lines in `LONG_OUTPUT`, so
 * change both together. In the long answer, `\\` stands for one backslash and an escaped backtick
 * for a plain one.
 */
export const BUTTON_TALK: Talk = [
  [
    'Why does <Button> want an Array<string> here? It worked with string[] | undefined in $HOME/old-shop, see src/pages/[id].tsx',
    { think: 'The prop is typed `items: Array<string>`. Map<string, List<T>> comes from the old API.' },
    grep(
      '<Button\\b',
      'src/pages/[id].tsx:8:      <Button items={names}>\nsrc/cart.test.ts:12: render(<Button />)',
    ),
    {
      say: `The type comes from ButtonProps<T extends string>, which says items: Array<string>, not string[] | undefined. So <Button> refuses undefined, while <button> takes whatever it gets.

Three places pass it on:

1. src/pages/[id].tsx:8 hands over Record<string, Array<number>>
2. __tests__/cart.test.ts, which **/*.test.ts finds but *.spec.ts doesn't
3. the C tool: int main(int argc, char **argv) reads *argv, and a * b * c is no emphasis

Names have to match ^[a-z]*$ or ^\\w+(\\.\\w+)?$, the file lies in C:\\Users\\robin\\new shop\\[id].tsx on Windows and in ~/code/bakery here, and $HOME/bin comes before $PATH. It costs $5 to $10 a month.

| Type | Accepts | a \\| b |
| :-- | :-- | :-: |
| Array<string> | \`['rye']\` | \`x | y\` |
| Promise<void> | nothing | <T> |

\`\`\`tsx
<Button<string> items={names ?? []} onPress={() => void save()} />
\`\`\`

Shall I change it to items?: readonly T[] && drop the <Fallback/>?`,
    },
  ],
  [
    '请把购物车的总价改成含税价格，然后运行测试。',
    bash('npm test -- --run "src/**/*.test.ts" 2>&1 | tail -n +1', LONG_OUTPUT),
    {
      say: '已经修改：`total()` 现在返回含税价格（7%）。**注意：**旧订单不受影响。测试一共有 420 个类型错误，都来自 `Array<string>`。',
    },
  ],
  [
    'اشرح لي ما الذي تغيّر في ملف src/cart.ts',
    {
      say: 'تحسب الدالة `total()` الآن السعر مع الضريبة. الملف: src/cart.ts، السطر 15.\n\n- الخصم: 10%\n- العملة: €',
    },
  ],
  [
    'Thanks! One line is enough: which file do I open first?',
    { say: 'docs/Überblick.md, then src/pages/[id].tsx:5 and "public/copy (1).png".' },
  ],
]

/** Forty-five turns, some with a result that is taller than the window. */
export const LONG_TALK: Talk = Array.from({ length: 45 }, (_, index) => {
  const file = `src/modules/m${String(index).padStart(2, '0')}/use${index % 2 ? 'Order' : 'Cart'}<T>.ts`
  // Indexes 4, 13, 22, 31 and 40 get the long result, and the other forty read a short file.
  const steps: ScriptStep[] =
    index % 9 === 4
      ? [bash(`npx tsc --noEmit | grep m${index}`, LONG_OUTPUT)]
      : [read(file, `export type Step${index}<T> = Map<string, Array<T>>\n`)]
  // The visible count starts at 1 but the names at 0: index 4 asks for `5. Now
  // src/modules/m04/useCart<T>.ts`, and the answer mentions `Step4<T>` and 14 callers. Every fifth
  // prompt, from the first, has several lines. `as const` makes the result a tuple, as `Talk`
  // requires, instead of an array of mixed items.
  return [
    `${index + 1}. Now ${file}, please${index % 5 ? '' : `.\n\nKeep what it exports, and mind that:\n- a < b && b > c stays\n- __init__ and *args, **kwargs are Python's\n- nothing in node_modules/@types changes`}`,
    ...steps,
    {
      say: `Step ${index + 1} is done: ${file} exports Step${index}<T> = Map<string, Array<T>> now, and ${index * 3 + 2} callers follow.\n\n- [x] types\n- [${index % 3 ? 'x' : ' '}] tests (**/*.test.ts)`,
    },
  ] as const
})

/**
 * Of two equal prompts, the later one would silently replace the earlier. A lookup needs the exact
 * prompt, including its line breaks.
 */
export const TALK_SCRIPTS = Object.fromEntries(
  [...BUTTON_TALK, ...LONG_TALK].map(([prompt, ...steps]) => [prompt, steps]),
)
