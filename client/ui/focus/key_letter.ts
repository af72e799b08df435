/** The letter as which a key counts beside Ctrl: by its place where it is none of the Latin ones, as with Option on a Mac. */
export function letterOfKey({ key, code }: Pick<KeyboardEvent, "key" | "code">): string {
  const isForeign = /^\P{ASCII}$/u.test(key) && /^Key[A-Z]$/.test(code);
  return (isForeign ? code.slice(-1) : key).toLowerCase();
}

/** The key writes it. Some signs are two characters long. */
export const isSign = (key: string): boolean => [...key].length === 1;

type Pressed = Pick<KeyboardEvent, "altKey" | "ctrlKey" | "key" | "metaKey">;

/** Of a text, and not of a shortcut. */
export const isTypedSign = ({ altKey, ctrlKey, key, metaKey }: Pressed): boolean =>
  isSign(key) && !altKey && !ctrlKey && !metaKey;
