/*
 * Shows ways to begin in an empty document, and lets the keyboard begin one before any line has
 * the caret. Whether the document is blank is read reactively, and each way in, be it a key, the
 * pointer or an option, inserts a line at the end through the outline. The key listener belongs to
 * the component, not to the visible part, so it also serves a document that shows nothing but
 * fields.
 */
import { type ReactElement, useEffect } from "react";
import { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import type { CommandId } from "#client/editor/commands/command_table.ts";
import { usableAction } from "#client/editor/commands/slash_command_controller.ts";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { KeyHint } from "#client/ui/controls/key_hint.tsx";
import { isTypedSign } from "#client/ui/focus/key_letter.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { LayersIcon, ListOrderedIcon, SquareCheckIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { findZib } from "../looks/note_look.ts";
import { panes } from "../tabs/window_tabs.ts";

interface BlankDocumentOption {
  title: string;
  icon: Icon;
  action(): void;
}

interface BlankDocumentProps {
  paneId: string;
  outline: HierarchyEditorTreeController;
}

/** Stands where the first line will be, with some ways to begin. A folder has its own button. */
export function BlankDocument({ paneId, outline }: BlankDocumentProps): ReactElement | null {
  const { isBlank, hasCards } = useReactive(
    () => {
      const zib = findZib(outline.tree.rootId);
      // A document that cannot be found does not count as blank, so nothing is offered for it.
      const isBlank = zib !== undefined && !zib.anyChildrenThatAreVisibleInEditor() && !zib.isExplicitFolder();
      return { isBlank, hasCards: editingSettings.enableFlashcardFeatures.get() };
    },
    [outline],
    "BlankDocument",
  );
  useEffect(() => {
    // Who has just opened it has the caret nowhere yet.
    const beginByKey = (event: KeyboardEvent) => {
      // The body is the target only while no element has the focus, so keys typed in a field are
      // left alone. Every pane has its own listener on the window, and the pane check lets just
      // one of them answer.
      const isMeant = event.target === document.body && panes.focusedPaneId === paneId;
      const isTyped = isTypedSign(event);
      if (event.defaultPrevented || !isMeant || !(isTyped || event.key === "Enter")) return;
      // The fields are looked at when the key is pressed, not when the component renders.
      if (!isBlank && !showsFieldsOnly(outline)) return;
      // Runs on keydown, before the browser enters the character, which is why the first letter is
      // not lost. Enter is held back, as it would act on the new line.
      outline.edits.insertZibAtEnd();
      // A letter goes into the line, which has the caret by now.
      if (!isTyped) event.preventDefault();
    };
    addEventListener("keydown", beginByKey);
    return () => removeEventListener("keydown", beginByKey);
  }, [isBlank, paneId, outline]);
  // Has to come after the hooks: React needs them in every render, and the listener is wanted here
  // too.
  if (!isBlank) return null;
  const beginWith = (command: CommandId) => () => {
    // The line must exist before the lookup is made, so that the command finds it as the place to
    // work on. The focus is set last, because the command may move the caret.
    const line = outline.edits.insertZibAtEnd();
    const lookup = new CommandLookup(outline);
    void usableAction(command, lookup)?.run(lookup);
    // Before the arrow of a card: the question comes first.
    outline.focus.focusOn(line, 0);
  };
  // The flashcard is offered only while the flashcard features are switched on.
  const options: BlankDocumentOption[] = [
    ...(hasCards
      ? [{ title: translate("Begin with a flashcard"), icon: LayersIcon, action: beginWith("basicCard") }]
      : []),
    { title: translate("Begin with a to-do"), icon: SquareCheckIcon, action: beginWith("todo") },
    { title: translate("Begin with a numbered list"), icon: ListOrderedIcon, action: beginWith("listItem") },
  ];
  return (
    // A new line is on screen before it is in the notes.
    <div className="[.has-lines+&]:hidden zq-clr-content-tertiary">
      <button
        type="button"
        tabIndex={-1}
        className="mb-4 flex min-h-7 w-full cursor-text flex-wrap items-center gap-x-1.5 pl-6 text-start"
        onPointerDown={(event) => {
          // Otherwise the press would move the focus by itself, away from the new line.
          event.preventDefault();
          outline.edits.insertZibAtEnd();
        }}
      >
        {translate("Press <key>Enter</key> and write", { key: (name: string) => <KeyHint keys={name} /> })}
      </button>
      {options.map((option) => (
        <BlankDocumentOptionRow key={option.title} option={option} />
      ))}
    </div>
  );
}

function showsFieldsOnly(outline: HierarchyEditorTreeController): boolean {
  const lines = outline.display?.linesInView() ?? [];
  // The check of the length is needed, since every() is true for an empty list: a view without
  // lines would pass as one of fields.
  return lines.length > 0 && lines.every((line) => outline.isInField(line));
}

function BlankDocumentOptionRow({
  option: { title, icon: OptionIcon, action },
}: {
  option: BlankDocumentOption;
}): ReactElement {
  return (
    <button
      type="button"
      data-test={`Blank Document Option: ${title}`}
      className="ml-4 flex min-h-[30px] items-center gap-2 rounded-sm px-2 py-1 text-start text-ui transition-colors hover:zq-clr-background-tertiary hover:zq-clr-content-primary"
      onClick={action}
    >
      <OptionIcon size={16} />
      {title}
    </button>
  );
}
