// Stores batch after batch, with a snapshot now and then, and says which ones are stored.
import { newId } from '@vantoro/core'
import { Store } from '@vantoro/relay'

const store = new Store(process.argv[2]!)
const room = 'amber-chord-417'
if (!store.getRoom(room)) {
  store.createRoom({ id: room, name: 'Demo', createdAt: 1, editorKeyHash: 'e', viewerKeyHash: 'v' })
}
const { doc, seq: saved } = store.loadDoc(room)
for (const { ops } of store.batchesAfter(room, saved)) for (const op of ops) doc.apply(op)

for (let { seq } = store.getRoom(room)!; ;) {
  const track = { op: 'set' as const, id: 'song', props: { name: `Demo ${seq}` } }
  doc.apply(track)
  const actor = { name: 'Ann', color: '#ff5c5c', kind: 'live' as const }
  const at = Date.now()
  store.appendBatch(room, {
    seq: ++seq,
    b: newId(),
    from: 'ann1',
    ops: [track],
    actor,
    at,
    sum: doc.checksum(),
  })
  process.send!(seq)
  if (seq % 100 === 0) void store.saveSnapshotAsync(room, doc, seq, seq - 300)
  if (seq % 10 === 0) await new Promise(setImmediate)
}
