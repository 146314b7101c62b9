// A document from its nodes. Only their structure is checked: a snapshot comes from a document, which
// let in nothing else.
import { MASTER_ID, SONG_ID } from '../base/index.ts'
import { NodeStore } from './node-store.ts'
import { cloneNode } from './results.ts'
import type { DocNode, DocSnapshot } from './types.ts'

export const SCHEMA_VERSION = 1

const DEEPEST = 65

const fail = (message: string): never => {
  throw new Error(message)
}

const checkSchema = (schema: number): void => {
  if (schema !== SCHEMA_VERSION) fail(`unsupported document schema ${schema}`)
}

const missingParent = (node: DocNode): never =>
  fail(`snapshot node ${node.id} has missing parent ${node.parent}`)

const checkSingletons = (store: NodeStore): NodeStore =>
  store.has(SONG_ID) && store.has(MASTER_ID)
    ? store
    : fail('snapshot is missing the song or master node')

/** Copies the nodes, parents first, in whatever order they come. */
export function storeFromSnapshot({ schema, nodes }: DocSnapshot): NodeStore {
  checkSchema(schema)
  const store = new NodeStore()
  // Most snapshots list every parent before its children and never need it.
  let byId: Map<string, DocNode> | undefined
  const visit = (node: DocNode, height: number): void => {
    if (store.has(node.id)) return
    if (height === DEEPEST) fail('document snapshot is too deep or cyclic')
    if (node.parent !== null && !store.has(node.parent)) {
      byId ??= new Map(nodes.map((other) => [other.id, other]))
      visit(byId.get(node.parent) ?? missingParent(node), height + 1)
    }
    store.insert(cloneNode(node))
  }
  for (const node of nodes) visit(node, 0)
  return checkSingletons(store)
}

/** Takes the nodes over as they are, in their order. */
export function storeFromNodes(parts: Iterable<DocNode[]>, schema: number): NodeStore {
  checkSchema(schema)
  const store = new NodeStore()
  for (const nodes of parts) {
    for (const node of nodes) {
      if (store.has(node.id)) fail(`snapshot node ${node.id} is listed twice`)
      store.insert(node)
    }
  }
  const rooted = new Set<string>()
  for (const start of store.all()) {
    const path: string[] = []
    let node = start
    while (!rooted.has(node.id)) {
      path.push(node.id)
      if (node.parent === null) break
      if (path.length > DEEPEST) fail('document snapshot is too deep or cyclic')
      node = store.get(node.parent) ?? missingParent(node)
    }
    for (const id of path) rooted.add(id)
  }
  return checkSingletons(store)
}
