import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import { after, test } from 'node:test'
import { startRelay, testConfig } from '../index.ts'

const relay = await startRelay(testConfig({}))
after(() => relay.close())

/** The head of a PNG file, which is all that is looked at. */
function png(width: number, height: number): Buffer {
  const picture = Buffer.from('89504e470d0a1a0a0000000d49484452'.padEnd(66, '0'), 'hex')
  picture.writeUInt32BE(width, 16)
  picture.writeUInt32BE(height, 20)
  return picture
}

async function put(
  picture: Buffer,
  room = relay.rooms.create('Song'),
  name = hash('sha256', picture),
) {
  const url = `${relay.url}/api/rooms/${room.record.id}`
  const headers = { authorization: `Bearer ${room.viewerKey}` }
  const answer = await fetch(`${url}/pictures/${name}`, { method: 'PUT', headers, body: picture })
  const read = await fetch(`${url}/blobs/${name}`, { headers })
  return { status: answer.status, body: await answer.json(), read }
}

test('a viewer shares a picture, which everyone in the session can read', async () => {
  const picture = png(64, 64)
  const room = relay.rooms.create('Song')
  for (const _ of ['first', 'again']) {
    const { status, body, read } = await put(picture, room)
    assert.deepEqual([status, body], [201, { sha256: hash('sha256', picture), size: 33 }])
    assert.deepEqual(Buffer.from(await read.arrayBuffer()), picture)
  }
  assert.equal(relay.metrics.get('kestrin_pictures_total'), 1)
})

test('what is no small picture is refused, and nothing of it stays', async () => {
  const text = Buffer.from('just a text')
  const notAnImage = "Not a profile picture: the picture isn't a JPEG, PNG or WebP image."
  const cases: [picture: Buffer, status: number, error: string][] = [
    [text, 415, notAnImage],
    [png(0, 64), 415, notAnImage],
    [png(64, 64).subarray(0, 20), 415, notAnImage],
    [Buffer.from('ffd8ffe0ffff', 'hex'), 415, notAnImage],
    [
      Buffer.from('RIFF\xff\xff\xff\xffWEBPVP8X'.padEnd(40, '\xff'), 'latin1').subarray(0, 29),
      415,
      notAnImage,
    ],
    [png(1025, 64), 415, 'Not a profile picture: the picture is larger than 1024 pixels a side.'],
    [Buffer.alloc(0), 415, 'Not a profile picture: the picture is empty.'],
    [Buffer.alloc(70_000), 413, 'a profile picture is at most 65536 bytes'],
  ]
  for (const [picture, status, error] of cases) {
    const answer = await put(picture)
    assert.deepEqual([answer.status, answer.body, answer.read.status], [status, { error }, 404])
  }
  const { status } = await put(png(64, 64), undefined, hash('sha256', text))
  assert.equal(status, 400)
})

test('one session cannot flood the relay with pictures', async () => {
  const room = relay.rooms.create('Song')
  const answers = await Promise.all(Array.from({ length: 70 }, () => put(png(8, 8), room)))
  const statuses = new Set(answers.map(({ status }) => status))
  assert.deepEqual(statuses, new Set([201, 429]))
  assert.equal((await put(png(8, 8))).status, 201)
})
