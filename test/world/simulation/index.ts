// Whole engines, their Lives and a real relay in one process, on a clock that jumps.
export type { SimComputer, SimComputerOptions } from './computer.ts'
export type { Link } from './link.ts'
export { outdatedNotices } from './read-texts.ts'
export type { ReadText, ReadTexts } from './read-texts.ts'
export type { SimSession } from './relay.ts'
export { systemError } from './socket.ts'
export { simulation } from './simulation.ts'
export type { LogLine, Simulation, SimulationOptions } from './simulation.ts'
