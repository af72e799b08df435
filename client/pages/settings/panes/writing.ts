/*
 * Describes the settings for writing in three groups: keys, symbols and documents. Nothing is read
 * or stored when the groups are built, as each row carries its setting object and leaves reading
 * and writing to whoever draws the row. Titles, descriptions and keywords are translated during
 * the call, so they have the language that holds at that time.
 */
import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { settingsTable } from "#client/settings/settings_table.ts";
import { choice, type SettingsGroup } from "#client/ui/registries/settings_rows.ts";
import { openEditorForSourcesOnSide } from "#client/window/panes/notes_pane.ts";

/**
 * The titles do more than label the rows. Within a group, the settings page uses kind and title
 * together as the React key, so two switches of one group must not share a title. The slash
 * commands build their ids from pane, group key and title, and open a row by searching for its
 * title, so a new wording also changes the id of its command.
 */
export function writingSettings(): SettingsGroup[] {
  // A switch title tells what holds when the setting is on, and the description often tells the
  // other side, so both must be kept in step with the setting. The last row has a third state: as
  // long as its setting gives null or undefined, "left" is shown as the value, without being
  // written to the setting.
  return [
    {
      key: "keys",
      title: translate("Keys in a line"),
      options: [
        {
          kind: "switch",
          title: translate("Enter never splits a line"),
          description: translate("It begins a new one below. Alt+Enter splits the text at the caret."),
          keywords: translate("return new line break"),
          setting: editingSettings.altEnterToSplit,
        },
        {
          kind: "switch",
          title: translate("Lines below stay when a line moves out"),
          description: translate("Otherwise it moves behind them."),
          keywords: translate("outdent indent shift tab"),
          setting: editingSettings.enableGoogleDocsStyleOutdenting,
        },
      ],
    },
    {
      key: "signs",
      title: translate("Symbols"),
      options: [
        {
          kind: "switch",
          title: translate("Commands after //"),
          description: translate("A single / is then just a character."),
          keywords: translate("slash menu double"),
          setting: editingSettings.doubleSlashCommandTrigger,
        },
        {
          kind: "switch",
          title: translate("Swap the symbols for references and tags"),
          description: translate("## then looks for references, and [[ for tags."),
          keywords: translate("hash brackets link"),
          setting: editingSettings.swapRefAndTag,
        },
        {
          kind: "switch",
          title: translate("[[ makes a cloze"),
          description: translate("References then begin with @@."),
          keywords: translate("brackets gap fill in the blank"),
          setting: editingSettings.useBracketForCloze,
        },
        {
          kind: "switch",
          title: translate("Emojis become references"),
          description: translate("Each has a page of its own that shows where you used it."),
          keywords: translate("smiley link"),
          setting: editingSettings.insertEmojisAsReferences,
        },
      ],
    },
    {
      key: "documents",
      title: translate("Documents"),
      options: [
        {
          kind: "switch",
          title: translate("Hide done to-dos"),
          description: translate("They leave the document a moment after you tick them off."),
          keywords: translate("tasks finished completed hide collapse"),
          setting: settingsTable.collapseCompletedTodos,
        },
        {
          kind: "switch",
          title: translate("Wide layout"),
          description: translate("Every document uses the whole width. Otherwise each has its own choice."),
          keywords: translate("full screen width margins narrow"),
          setting: editingSettings.useFullScreenWidth,
        },
        choice({
          title: translate("Notes beside a source"),
          description: translate("Where they open next to a PDF, a page or a drawing."),
          keywords: translate("pane side left right"),
          setting: openEditorForSourcesOnSide,
          // What holds without a choice.
          valueReactive: () => openEditorForSourcesOnSide.get() ?? "left",
          values: [
            { value: "left", label: translate("On the left") },
            { value: "right", label: translate("On the right") },
          ],
        }),
      ],
    },
  ];
}
