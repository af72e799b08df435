/** Saves a text as a file, and leaves the page as it was. */
export function downloadText(text: string, fileName: string, type = "text/csv"): void {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(new Blob([text], { type }));
  link.download = fileName;
  link.click();
  // The browser reads it after this.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}

/** What holds a comma, a quote or a line break stands in quotes: else it would push the next values out of their columns. */
export function csvCell(text: string, isAlwaysQuoted = false): string {
  return isAlwaysQuoted || /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}
