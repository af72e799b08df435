/** What is known of an element that was pressed, as a test would look for it. */
export interface PressedElement {
  role?: string;
  /** What a screen reader calls it. */
  name?: string;
  /** Its `data-test`, or that of what stands around it. */
  testId?: string;
}

export type PressedKey = Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "altKey" | "shiftKey">;

const TYPING = /^await page\.keyboard\.type\((".*")\);$/;
const MODIFIERS = { ctrlKey: "Control", metaKey: "Meta", altKey: "Alt", shiftKey: "Shift" } as const;

/** The lines of the test, with another one for the press. */
export function withPress(lines: readonly string[], { role, name, testId }: PressedElement): string[] {
  const quoted = JSON.stringify(name);
  const found =
    role && name
      ? `getByRole(${JSON.stringify(role)}, { name: ${quoted}, exact: true })`
      : testId
        ? `locator(${JSON.stringify(`[data-test="${testId}"]`)})`
        : name && `getByText(${quoted}, { exact: true })`;
  return found ? [...lines, `await page.${found}.click();`] : [...lines];
}

/** Letters that follow each other are one line. */
export function withKey(lines: readonly string[], pressed: PressedKey): string[] {
  const { key, ctrlKey, metaKey, altKey } = pressed;
  if (Object.values(MODIFIERS).includes(key as "Alt")) return [...lines];
  if (key.length === 1 && !ctrlKey && !metaKey && !altKey) {
    const typed = TYPING.exec(lines.at(-1) ?? "");
    const text = (typed ? JSON.parse(typed[1]) : "") + key;
    return [...(typed ? lines.slice(0, -1) : lines), `await page.keyboard.type(${JSON.stringify(text)});`];
  }
  const held = Object.entries(MODIFIERS).flatMap(([flag, name]) => (pressed[flag as "altKey"] ? [name] : []));
  return [...lines, `await page.keyboard.press(${JSON.stringify([...held, key].join("+"))});`];
}
