/*
 * Builds the entries of a column's menu that let AI fill its cells: a switch, a second one about
 * new options where the column has a list of them, and a question for instructions. The state of
 * the column is read once, as the entries are built, and the actions work from that snapshot.
 * Columns that cannot be filled get no entries.
 */
import { askForText } from "#client/editor/line/text_question.tsx";
import { isSelectProperty } from "#client/model/properties/property_writing.ts";
import { tableAutofill } from "#client/model/tags/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { SelectSourceType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import type { TableBlock } from "../table_block.ts";
import { headOf } from "./names.ts";

const {
  ENABLE_AI_AUTOFILL_FOR_COLUMN: IS_FILLED,
  ENABLE_AI_AUTOFILL_FOR_COLUMN_CONFIG: CONFIG,
  SELECT_SOURCE_TYPE,
} = ZibFieldKeys;

/** Each new row gets its value by itself, and those that are there with the first press. The rules can be set before that. */
export function fillingByAi(block: TableBlock, column: ZibObject): MenuEntry[] {
  const { edits, notes } = block;
  // Asked without tracking, so that whoever builds the menu does not run again when the answer
  // changes.
  if (!Tracker.nonreactive(() => tableAutofill().isOffered(column))) return [];
  const isOn = column[IS_FILLED] === true;
  const rules = column[CONFIG] ?? {};
  const { customInstructions = "", preventAiFromAddingNewOptions = false } = rules;
  const { tag } = notes.data!;
  // The stored rules are replaced as a whole, so the others are spread in first. Switching the new
  // options off thus keeps the instructions.
  const change = (changes: typeof rules) =>
    edits.write("setAutofillRules", () => column.update({ [CONFIG]: { ...rules, ...changes } }));
  // Where any note may be a value, there is no list to keep to.
  const hasOptions = isSelectProperty(column) && column[SELECT_SOURCE_TYPE] !== SelectSourceType.AnyZib;
  return [
    {
      label: translate("Fill with AI"),
      isSelected: isOn,
      isSwitch: true,
      // The setting is written before the filling of the column starts. Turning it off starts
      // nothing.
      async action() {
        await edits.write("setAutofill", () => column.update({ [IS_FILLED]: !isOn }));
        if (!isOn) await tableAutofill().startColumn(column, tag);
      },
    },
    ...(hasOptions
      ? [
          {
            label: translate("Allow the AI to Add New Options"),
            isSelected: !preventAiFromAddingNewOptions,
            isSwitch: true,
            action: () => void change({ preventAiFromAddingNewOptions: !preventAiFromAddingNewOptions }),
          },
        ]
      : []),
    {
      label: translate("Instructions for the AI"),
      description: customInstructions || undefined,
      async action() {
        const written = await askForText({
          anchor: headOf(block, column._id),
          label: translate("Instructions for the AI"),
          placeholder: translate("Only dates, for example"),
          before: customInstructions,
        });
        // Undefined means that no answer was given. An emptied text is an answer and takes the
        // instructions away, while an unchanged one is not written again.
        if (written !== undefined && written !== customInstructions) await change({ customInstructions: written });
      },
    },
  ];
}
