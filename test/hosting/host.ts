// A computer that hosts, as a program of its own: one call starts its relay.
import { ensureRelay } from '../../app/engine/storage/index.ts'

const [port = '0'] = process.argv.slice(2)
const { url } = await ensureRelay(`http://localhost:${port}`)
console.log(url)
