import { csvCell } from "#client/ui/download_text.ts";

/** As people paste it: an address on each line. What is none stays with whoever typed it. */
export function readEmailList(text: string): { valid: string[]; invalid: string[] } {
  const lines = text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  const isAddress = (line: string) => /^[^\s@,;<>"]+@[^\s@,;<>"]+\.[^\s@,;<>"]+$/.test(line);
  return { valid: lines.filter(isAddress), invalid: lines.filter((line) => !isAddress(line)) };
}

export function planUsersCsv(users: readonly { userName?: string; email?: string }[]): string {
  const rows = users.map(({ userName, email }) => [userName, email].map((value) => csvCell(value ?? "")).join(","));
  return `userName,email\n${rows.join("\n")}`;
}
