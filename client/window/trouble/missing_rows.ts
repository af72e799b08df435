import { translate } from "#client/runtime/translate.ts";

/** Outlives the page, which may load anew before anybody has read where the file is. */
const DAMAGED_FILE = "damagedDatabaseFile";

/** After a repair that could not save all notes. */
export async function tellOfMissingRows(file: string): Promise<void> {
  sessionStorage.setItem(DAMAGED_FILE, file);
  const { confirmUser } = await import("#client/ui/popups/confirm_user.tsx");
  const text =
    "All that could be read is here again, but some of it is missing. A daily backup may still have that. The damaged database was not erased. It is here now: {{file}}";
  await confirmUser(translate(text, { file }), {
    title: translate("A part of your notes could not be read"),
    acceptButtonLabel: translate("Continue"),
    hasCancelButton: false,
  });
  sessionStorage.removeItem(DAMAGED_FILE);
}

export function tellAgainOfMissingRows(): void {
  const file = sessionStorage.getItem(DAMAGED_FILE);
  if (file) void tellOfMissingRows(file);
}
