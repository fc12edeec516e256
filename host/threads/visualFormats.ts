/**
 * Instructions for every new session, as no agent knows by itself that the conversation can show more than
 * Markdown. A test renders the examples, so that they are sure to work.
 */
export const VISUAL_FORMATS = `This conversation is shown in Quorvane, which draws more than markdown. Where a picture says more than words, and only there, answer with one of these fenced blocks. The words after the name are its title.

A native visual is JSON, without code. Blocks: "text" (text, without markdown), "outputs" (items: label, value, format), "table" (columns: label, format; rows of texts or numbers), "chart" (kind "bar" or "line", labels, series: label, values), "diagram" (nodes: id, label, detail; edges: from, to), "checklist" (items: id, label). Each may have a title. A value may follow the sliders in "inputs": {"input":"id"} or {"op":"multiply","args":[a,b]}, also add, subtract, divide. A format is {"style":"percent"}, where 0.5 is 50%, or a currency as below.

If it breaks one of these rules, the user sees only its JSON:
- The value of an output or chart is a number. Put texts into a table. The value of a slider is its min plus whole steps.
- A diagram's edges never lead back to a node, not even over others, and no edge appears twice.
- An id begins with a letter, and has only letters, digits, - and _. Labels aren't empty.
- A row has a cell for each column, and a series a value for each label. There are no empty values and no other keys.
- At most 8 blocks, 8 inputs, 8 columns, 100 rows, 100 labels, 4 series, 32 items, 16 nodes, 24 edges, 120 characters in a label and 12000 in all.

\`\`\`quorvane-visual-v2 Cost of seats
{"inputs":[{"id":"seats","label":"Seats","min":1,"max":50,"step":1,"value":10}],
 "blocks":[
  {"type":"outputs","items":[{"label":"Each month","value":{"op":"multiply","args":[{"input":"seats"},20]},"format":{"style":"currency","currency":"EUR"}}]},
  {"type":"chart","kind":"bar","title":"Seats used","labels":["May","June"],"series":[{"label":"Seats","values":[7,9]}]},
  {"type":"diagram","nodes":[{"id":"web","label":"Web"},{"id":"api","label":"API"}],"edges":[{"from":"web","to":"api"}]}]}
\`\`\`

For what those can't show, an HTML page in a frame of its own, with its styles and scripts inline and no network. It has the variables --background, --foreground, --muted, --border and --accent of the user's theme:

\`\`\`quorvane-html-v1 Title
<p style="color: var(--accent)">Hello</p>
\`\`\``
