import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'

/*
 * Adapts schemas for agents that refuse tools whose input schemas are deep, recursive, or contain invalid
 * patterns.
 */

type Schema = Record<string, unknown>
export type SchemaTool = { inputSchema?: unknown; description?: unknown; [member: string]: unknown }

const MAPS = ['properties', 'patternProperties', 'dependentSchemas']
const DEFINITIONS = ['$defs', 'definitions']
const LISTS = ['allOf', 'anyOf', 'oneOf', 'prefixItems']
const SINGLE_OR_LIST = [
  'items',
  'additionalItems',
  'additionalProperties',
  'unevaluatedItems',
  'unevaluatedProperties',
  'contains',
  'propertyNames',
  'not',
  'if',
  'then',
  'else',
]

/**
 * Cuts off the levels of a schema that are too deep for the agent. The tool's description then contains the
 * whole schema, because the MCP server still validates the arguments against it.
 */
export function limitToolSchemaDepth<Tool extends SchemaTool>(tool: Tool, limit: number): Tool {
  const root = tool.inputSchema
  const { node, isCut } = createDepthLimiter(root, limit)(root, 0, [])
  if (!isCut) return tool
  const about = typeof tool.description === 'string' && tool.description ? `${tool.description}\n\n` : ''
  const note = 'Original input JSON schema (the tool server is responsible for validating arguments):'
  return {
    ...tool,
    inputSchema: node === PLACEHOLDER ? { type: 'object', ...PLACEHOLDER } : node,
    description: `${about}${note}\n${JSON.stringify(root)}`,
  }
}

const PLACEHOLDER = { description: 'See the original input schema in the tool description.' }
const CUT = { node: PLACEHOLDER, isCut: true }

type Visited = { node: unknown; isCut: boolean }
type Visit = (node: unknown, depth: number, resolving: readonly string[]) => Visited

function createDepthLimiter(root: unknown, limit: number): Visit {
  /**
   * Caches whether the target of a `$ref` is too deep and must be cut off. The key includes the depth of the
   * `$ref`, because a target may be too deep in one place, but not in another.
   */
  const known = new Map<string, boolean>()

  function isReferenceCut(reference: string, depth: number, resolving: readonly string[]): boolean {
    if (resolving.includes(reference)) return true
    const target = resolveReference(root, reference)
    if (target === undefined) return true
    const key = `${depth}:${reference}`
    const isCut = known.get(key) ?? visit(target, depth, [...resolving, reference]).isCut
    known.set(key, isCut)
    return isCut
  }

  const visit: Visit = (node, depth, resolving) => {
    if (!isRecord(node)) return { node, isCut: false }
    if (typeof node.$dynamicRef === 'string' || typeof node.$recursiveRef === 'string') return CUT
    if (typeof node.$ref === 'string' && isReferenceCut(node.$ref, depth, resolving)) return CUT
    const ownDepth = isContainer(node) ? depth + 1 : depth
    if (ownDepth > limit) return CUT
    let isCut = false
    const changed = mapChildren(node, MAPS, (child) => {
      const visited = visit(child, ownDepth, resolving)
      isCut ||= visited.isCut
      return visited.node
    })
    return isCut ? { node: changed, isCut } : { node, isCut }
  }
  return visit
}

function isContainer({ type, ...node }: Schema): boolean {
  if (type === undefined) return ['properties', 'patternProperties', 'items'].some((key) => key in node)
  return [type].flat().some((one) => one === 'object' || one === 'array')
}

/** Returns the part of the schema to which a `$ref` points. Undefined if the target is not in this schema. */
function resolveReference(root: unknown, reference: string): unknown {
  if (reference === '#') return root
  if (!reference.startsWith('#/') || reference.includes('%')) return undefined
  return reference
    .slice(2)
    .split('/')
    .map((step) => step.replaceAll('~1', '/').replaceAll('~0', '~'))
    .reduce<unknown>(
      (node, step) =>
        typeof node === 'object' && node !== null && Object.hasOwn(node, step)
          ? (node as Schema)[step]
          : undefined,
      root,
    )
}

export function removeInvalidSchemaPatterns(node: unknown): unknown {
  if (!isRecord(node)) return node
  const copy = mapChildren(node, [...MAPS, ...DEFINITIONS], removeInvalidSchemaPatterns)
  if (typeof copy.pattern === 'string' && !isValidPattern(copy.pattern)) delete copy.pattern
  return copy
}

function isValidPattern(pattern: string): boolean {
  try {
    return Boolean(new RegExp(pattern, 'u'))
  } catch {
    return false
  }
}

/** Returns a copy of a schema, with `change` applied to each schema directly inside it. */
function mapChildren(node: Schema, maps: readonly string[], change: (child: unknown) => unknown): Schema {
  const copy: Schema = { ...node }
  for (const key of maps) {
    const children = node[key]
    if (isRecord(children))
      copy[key] = Object.fromEntries(Object.entries(children).map(([name, child]) => [name, change(child)]))
  }
  for (const key of [...LISTS, ...SINGLE_OR_LIST]) {
    const child = node[key]
    if (Array.isArray(child)) copy[key] = child.map(change)
    else if (key in node && !LISTS.includes(key)) copy[key] = change(child)
  }
  return copy
}
