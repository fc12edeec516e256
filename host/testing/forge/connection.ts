/*
 * Turns a plain list into a GraphQL field resolver that pages through it, with cursors that are
 * list positions written as strings.
 */
import { GraphQLError } from 'graphql'

type PageArguments = { first?: number | null; last?: number | null; after?: string | null }

/**
 * Returns a list in the forge's format. Like the real forge, refuses queries without a page size, or with one
 * over 100.
 */
export function connection<Node>(nodes: readonly Node[] | (() => readonly Node[])) {
  return ({ first, last, after }: PageArguments) => {
    const size = first ?? last
    if (!size)
      throw new GraphQLError(
        'You must provide a `first` or `last` value to properly paginate the connection.',
      )
    if (size > 100)
      throw new GraphQLError('Requesting more than 100 records on the connection exceeds the `first` limit.')
    const all = typeof nodes === 'function' ? nodes() : nodes
    // A cursor is the index of the next node: with 50 nodes, `first: 20` and `after: '20'` give
    // the nodes 20 to 39 and the end cursor '40', while `last: 20` starts at 30.
    const start = first ? Number(after ?? 0) : Math.max(0, all.length - size)
    const page = all.slice(start, start + size)
    return {
      nodes: page,
      totalCount: all.length,
      pageInfo: {
        hasNextPage: start + page.length < all.length,
        hasPreviousPage: start > 0,
        startCursor: String(start),
        endCursor: String(start + page.length),
      },
    }
  }
}
