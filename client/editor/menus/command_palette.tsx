/*
 * Shows a searchable list of commands in a popup and runs the one that is chosen. The commands are
 * collected for the given lookup before the popup opens, and more may be loaded while it is open.
 * Each key filters both lists anew, and when nothing matches, a single row offers to search the
 * notes instead. Choosing closes the popup before the command acts.
 */
import { type KeyboardEvent, type ReactElement, useEffect, useState } from "react";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { SidebarSearchIcon } from "#client/ui/icons/icons.ts";
import { closePopup, leavePopups, PopupHostId, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { moveActiveIndex } from "#client/ui/popups/suggestion_list.tsx";
import type { CommandLookup } from "../commands/command_lookup.ts";
import { getCommandsThatMatchFilter } from "../commands/matching_commands.ts";
import { featureCommands } from "../commands/needs.ts";
import type { SlashCommand } from "../commands/slash_command.ts";
import { SlashCommandController, usableAction } from "../commands/slash_command_controller.ts";
import { groupedBy } from "./command_categories.ts";
import { CommandList } from "./command_lists.tsx";

/** All commands, those for the window too, in front of the page. They act on what was focused before. */
export function openCommandPalette(lookup: CommandLookup): void {
  void recordUsage("CommandOmnibarOpened");
  const commands = new SlashCommandController(lookup, { includeOmnibarOnlyCommands: true }).getCommands();
  // Where the search can't be used, searchNotes stays undefined, and words that match no command
  // leave an empty list.
  const search = usableAction("search", lookup);
  const searchNotes = search && ((query: string) => search.run(lookup, query));
  // Its lines may stand in a dialog themselves.
  const keepsDialog = Boolean(lookup.textElement?.closest("[role=dialog]"));
  setPopupContent(
    <CommandPalette {...{ commands, searchNotes, keepsDialog }} />,
    { "aria-label": translate("Commands") },
    PopupHostId.LOOKUP,
  );
  // Its field must be there for the next key.
  Tracker.flush();
}

interface CommandPaletteProps {
  commands: readonly SlashCommand[];
  /** For words that are no command. */
  searchNotes?(query: string): unknown;
  /** Otherwise a command leaves the dialog behind the list: what it does would lie behind that. */
  keepsDialog: boolean;
}

function CommandPalette({ commands, searchNotes, keepsDialog }: CommandPaletteProps): ReactElement {
  const [query, setQuery] = useState("");
  const [activeIndex, setActiveIndex] = useState(0);
  const [loaded, setLoaded] = useState<readonly SlashCommand[]>([]);
  // Runs once for each opening. Without loadOthers nothing is added, and a failed load is reported
  // while the commands at hand stay usable. The void matters: React would take a returned promise
  // for a cleanup function.
  useEffect(() => void featureCommands().loadOthers?.().then(setLoaded, captureException), []);
  // Spaces alone count as nothing typed, which shows the grouped list without the loaded commands.
  // For " Foo " commands are matched against "foo", while the search for notes gets "Foo".
  const typed = query.trim().toLowerCase();
  // Those that come later stand behind: somebody may be about to choose one of the first.
  const matches = typed
    ? [commands, loaded].flatMap((each) => getCommandsThatMatchFilter(each, typed))
    : groupedBy("category", commands);
  const found = matches.length === 0 && searchNotes ? [searchCommand(query.trim(), searchNotes)] : matches;

  const choose = async (command: SlashCommand) => {
    // Waited for, so that the palette is gone before the command runs. After that leavePopups may
    // still refuse, and then the command does not run; with keepsDialog it isn't asked at all.
    await closePopup(true, false, PopupHostId.LOOKUP);
    if (keepsDialog || (await leavePopups())) await command.action();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes, Enter and the arrows belong to it: Enter accepts the word
    // and must not run a command.
    if (event.nativeEvent.isComposing) return;
    const next = moveActiveIndex(event.key, activeIndex, found.length);
    if (next !== undefined) setActiveIndex(next);
    else if (event.key === "Enter" && found[activeIndex]) void choose(found[activeIndex]);
    else return;
    // Reached only by keys that moved the row or chose one. The others have returned above and go
    // on to the field as typing.
    event.preventDefault();
  };
  return (
    <div>
      <TextField
        autoFocus
        size="large"
        icon={SidebarSearchIcon}
        aria-label={translate("Find a command")}
        placeholder={translate("Find a command")}
        value={query}
        onChange={(next) => {
          setQuery(next);
          // The list is another one now. With row 4 active and only two matches left, found[4]
          // would be undefined and Enter would do nothing.
          setActiveIndex(0);
        }}
        onKeyDown={onKeyDown}
      />
      <div className="mt-2 h-[min(360px,100vh-140px)]">
        <CommandList
          isInPalette
          groupBy={typed ? undefined : "category"}
          commands={found}
          activeIndex={activeIndex}
          onActivate={setActiveIndex}
          onChoose={choose}
        />
      </div>
    </div>
  );
}

function searchCommand(query: string, searchNotes: (query: string) => unknown): SlashCommand {
  // Shaped like a command so that list, keys and choose need no special case. It keeps the query
  // of the drawing it was made in, and each change of the field makes a new one.
  return {
    id: "search",
    name: translate("Search your notes for “{{query}}”", { query }),
    description: translate("No command has that name."),
    category: "Navigate",
    quickCode: "",
    keywords: "",
    action: () => searchNotes(query),
  };
}
