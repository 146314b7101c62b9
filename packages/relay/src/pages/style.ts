// How the relay's pages look. They load nothing: the band of clips at the top is drawn by gradients.

const clip = (color: string, x: number, y: number, width: number): string =>
  `linear-gradient(${color}, ${color}) ${x}px ${y}px / ${width}px 10px no-repeat`

/** An arrangement of three tracks. */
const CLIPS = [
  clip('#e4572e', 0, 0, 88),
  clip('#e4572e', 92, 0, 44),
  clip('#2a9d8f', 44, 14, 92),
  clip('#2a9d8f', 140, 14, 28),
  clip('#e9b44c', 0, 28, 40),
  clip('#e9b44c', 92, 28, 76),
].join(',')

export const PAGE_STYLE = `
:root {
  --text: #1d1d1f; --around: #f4f2ee; --page: #fff; --code: #f1efe9; --link: #0b6b60;
  --open: #1d1d1f; --hover: #000; --warning: #fdf1ec;
  color-scheme: light dark; color: var(--text); background: var(--around);
  font: 17px/1.55 system-ui, sans-serif;
}
@media (prefers-color-scheme: dark) {
  :root {
    --text: #ececee; --around: #151517; --page: #222225; --code: #343438; --link: #5fc9bb;
    --open: #0b6b60; --hover: #0d7c6f; --warning: #46291f;
  }
}
* { box-sizing: border-box }
[hidden] { display: none !important }
body {
  max-width: 34rem; margin: 12vh auto 2rem; padding: 2.5rem;
  background: var(--page); border-radius: 18px; box-shadow: 0 1px 2px #0001, 0 12px 40px #0000000f;
  overflow-wrap: anywhere;
}
body::before { content: ""; display: block; height: 38px; margin-bottom: 1.75rem; background: ${CLIPS} }
h1 { margin: 0; font-size: 1.65rem; line-height: 1.2; letter-spacing: -0.015em; text-wrap: balance }
p { margin: 1rem 0 0; text-wrap: pretty }
p:has(> .open), p:has(> .open) + p { margin-top: 1.5rem }
p:has(> [hidden]) { display: none }
a { color: var(--link); text-underline-offset: 0.15em }
code {
  display: inline-block; padding: 0.1em 0.35em; border-radius: 5px; background: var(--code);
  font: 0.88em/1.4 ui-monospace, monospace;
}
.open {
  display: inline-block; padding: 0.8rem 1.6rem; border-radius: 11px;
  background: var(--open); color: #fff; font-weight: bold; text-decoration: none;
}
.open:hover { background: var(--hover) }
:focus-visible { outline: 3px solid #2a9d8f; outline-offset: 3px }
#nokey { padding: 0.9rem 1.1rem; border-left: 4px solid #e4572e; border-radius: 4px; background: var(--warning) }
@media (max-width: 40rem) {
  :root { background: var(--page) }
  body { margin: 0 auto; padding: 2rem 1.4rem; border-radius: 0; box-shadow: none }
  .open { display: block; text-align: center }
}
`
