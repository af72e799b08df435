/** The letter as which a key counts beside Ctrl: its own, or in another alphabet the one that has its place. */
export function letterOfKey({ key, code }: Pick<KeyboardEvent, "key" | "code">): string {
  const isForeign = /^\P{ASCII}$/u.test(key) && /^Key[A-Z]$/.test(code);
  return (isForeign ? code.slice(-1) : key).toLowerCase();
}
