/*
 * Builds the menu of one option of a column, with its name, colour, place and removal. Changes to
 * the option itself go through the write of the cells it was opened from, and the caller is told
 * once they are done. Adding an option below and leaving the picker are left to the caller's
 * callbacks.
 */
import { askForText } from "#client/editor/line/text_question.tsx";
import { cellsWithOption, removeOption, renameOption } from "#client/model/tables/table_options.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { HighlightColorNumbers } from "#client/records/highlight_colors.ts";
import { translate } from "#client/runtime/translate.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import type { ChosenCells } from "../editing/chosen_cells.ts";
import { colorEntries } from "./color_entries.ts";

/** What is changed here holds in all cells that name the option. */
export function optionMenu(
  cells: ChosenCells,
  option: ZibObject,
  anchor: Element,
  { changed, addBelow, leave }: { changed(): void; addBelow(): void; leave(): void },
): MenuEntry[] {
  // changed runs only after the write has succeeded, so the caller redraws from the new state.
  const write = (name: string, body: () => Promise<unknown>) => void cells.change(name, body).then(changed);
  const rename = async () => {
    const before = option.getKeyAsString();
    const name = await askForText({ anchor: anchor.getBoundingClientRect(), label: translate("Name"), before });
    // Giving up, an empty name and the old name all end here without a write.
    if (name && name !== before) write("renameOption", () => renameOption(option, name));
  };
  const remove = async () => {
    // Hides the parameter of the same name within this function. The write below still goes
    // through the outer cells.
    const cells = await cellsWithOption(option);
    const count = cells.length;
    const question =
      count === 1
        ? translate("One cell has this option. It will be gone from there too.")
        : translate("{{count, number}} cells have this option. It will be gone from them too.", { count });
    // An option that no cell uses is deleted without a question.
    if (count > 0 && !(await confirmUser(question, { acceptButtonLabel: translate("Delete") }))) return;
    write("removeOption", () => removeOption(option));
  };
  return [
    { label: translate("Rename"), action: () => setTimeout(() => void rename()) },
    {
      label: translate("Color"),
      options: colorEntries((color) => () => {
        write("colorOption", () => option.setHighlightColor(color && HighlightColorNumbers[color]));
      }),
    },
    { label: translate("New option below"), action: addBelow },
    {
      label: translate("Open"),
      // Leaving comes first, so that the picker is closed before the editor moves to the option's
      // note.
      action: () => {
        leave();
        void option.goToZib();
      },
    },
    "divider",
    { label: translate("Delete"), isDangerous: true, action: () => setTimeout(() => void remove()) },
  ];
}
