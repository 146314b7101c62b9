// A plug-in's message boxes go to another person's screen without the lender's folders and name.

const WINDOWS_PATH = /(?:[A-Za-z]:\\|\\\\)[^"'<>|()\r\n]*/g
const LONGEST_TEXT = 600

export function cleanBoxText(text: string, user = ''): string {
  const named = text.replace(WINDOWS_PATH, (path) => path.slice(path.lastIndexOf('\\') + 1))
  const unnamed = user.length >= 2 ? named.replaceAll(user, '…') : named
  return unnamed.replace(/\s+/g, ' ').trim().slice(0, LONGEST_TEXT)
}
