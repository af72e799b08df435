import { type ReactElement, useLayoutEffect, useRef, useState } from "react";
import { isRichTextZibReferenceItem } from "#client/model/rich_text/elements.ts";
import { loadReferencedZibs, richTextToString } from "#client/model/rich_text/plain_text.ts";
import { trim } from "#client/model/rich_text/tidying.ts";
import { getZibIdsFromRichText } from "#client/model/rich_text/zib_references.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { type RichText, RichTextMark } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { keptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import type { ShortcutActionId } from "../../keys/default_keys.ts";
import { matchesShortcutAction } from "../../keys/key_bindings.ts";
import { InlineLookup } from "../../line/input/inline_lookup.ts";
import type { LineEditor } from "../../line/line_editor.ts";
import type { LineEditorPlugin } from "../../line/line_inputs.ts";
import { RichTextEditor3 } from "../../line/rich_text_editor3.tsx";
import { askingBy, useLeavingPage } from "../../line/text_question.tsx";
import { outlineLinePlugins } from "../needs.ts";
import { WriteQueue } from "../notes/write_queue.ts";
import { getZibNotes } from "../notes/zib_notes.ts";

interface LaterMessageQuestion {
  /** Where the text stands that it is about. */
  anchor: DOMRect;
  /** Selected, so that the first key replaces it. */
  before?: RichText;
  /** Where the answer takes a card away, a press beside the field is none: the words wait under this name, for the next time. */
  draft?: string;
}

/** Asks what is to be done about a line or a card that waits for an edit. */
export const askForLaterMessage = askingBy<LaterMessageQuestion, RichText>(LaterMessagePopup);

/** In a write. A note that was made by naming it there goes with the message when somebody takes that back. */
export async function writeLaterMessage(zib: ZibObject, message: RichText): Promise<void> {
  for (const id of getZibIdsFromRichText(message)) undoHistory.continueMakingOf(id);
  await zib.setPowerupProperty(BuiltInPowerupCode.EditLater, PowerupSlotCodes.EditLater.Message, message);
}

function LaterMessagePopup(props: LaterMessageQuestion & { onAnswer(message?: RichText): void }): ReactElement {
  const { anchor, before = [], onAnswer } = props;
  const editor = useRef<LineEditor>(null);
  const [draft] = useState(() => (props.draft ? keptDraft("draft", props.draft) : undefined));
  const [text] = useState(() => readDraft(draft?.get()) ?? before);
  const [field] = useState(() => fieldWithReferences(editor));
  const isChanged = useRef(false);
  const isGivenUp = useRef(false);
  const label = translate("What needs improvement?");
  useLayoutEffect(() => {
    editor.current!.element.ariaLabel = label;
    editor.current!.focus({ anchor: 0, focus: Number.POSITIVE_INFINITY });
  }, [label]);

  const accept = () =>
    // The note that was named last may still be looked for.
    holdingKeys(async () => {
      field.endLookup();
      await field.writes.whenIdle();
      if (!editor.current) return;
      const message = trim(editor.current.richText);
      // A search finds notes that are not in memory.
      await loadReferencedZibs(message);
      draft?.set("");
      onAnswer(withNames(message));
    });
  const leave = async () => {
    if (isGivenUp.current) draft?.set("");
    if (isGivenUp.current || draft || !isChanged.current) onAnswer();
    else await accept();
  };
  useLeavingPage(() => !draft && isChanged.current, leave);
  return (
    <Popup
      anchor={{ getBoundingClientRect: () => anchor }}
      onClose={leave}
      aria-label={label}
      className="w-[360px] p-2"
      onKeyDown={({ key }) => (isGivenUp.current = key === "Escape")}
    >
      <RichTextEditor3
        editorRef={editor}
        className="rounded-sm border px-2.5 py-1.5 zq-clr-background-primary zq-clr-border-strong focus-within:zq-clr-border-accent"
        text={text}
        setText={(typed) => {
          isChanged.current = true;
          draft?.set(typed.length > 0 ? DRAFT + JSON.stringify(typed) : "");
        }}
        placeholder={label}
        plugins={field.plugins}
        onPressedEnter={accept}
      />
      {draft && (
        <div className="mt-2 flex justify-end">
          <Button kind="primary" onClick={accept}>
            {translate("Edit Later")}
          </Button>
        </div>
      )}
    </Popup>
  );
}

/** What an outline does for its lines, as far as naming notes needs it. */
function fieldWithReferences(editor: { current: LineEditor | null }) {
  const notes = getZibNotes(currentKnowledgeBaseId());
  const writes = new WriteQueue(notes);
  const focus = {
    get editor() {
      return editor.current ?? undefined;
    },
    focusedZibId: undefined,
  };
  const lookups = outlineLinePlugins().pluginsForField({ notes, writes, focus, texts: { flush: async () => {} } });
  return {
    writes,
    plugins: [...(lookups ?? []), formatKeys],
    endLookup: () => editor.current?.plugins.find((plugin) => plugin instanceof InlineLookup)?.cancel(),
  };
}

const markByAction: Partial<Record<ShortcutActionId, RichTextMark>> = {
  Bold: RichTextMark.BOLD,
  Italicize: RichTextMark.ITALIC,
  Underline: RichTextMark.UNDERLINE,
  Strikethrough: RichTextMark.STRIKETHROUGH,
  InsertInlineCode: RichTextMark.INLINE_CODE,
};

const formatKeys = ({ commands }: LineEditor): LineEditorPlugin => ({
  onKeyDown(event) {
    const [, mark] =
      Object.entries(markByAction).find(([action]) => matchesShortcutAction(event, action as ShortcutActionId)) ?? [];
    if (mark) commands.toggleMark(mark);
    return mark !== undefined;
  },
});

/** Earlier drafts are plain words. */
const DRAFT = "richText:";

function readDraft(draft: string | undefined): RichText | undefined {
  if (!draft) return undefined;
  return draft.startsWith(DRAFT) ? JSON.parse(draft.slice(DRAFT.length)) : [draft];
}

/** No text of a note names these, so nobody would write down what they were called when they are removed. */
function withNames(message: RichText): RichText {
  return message.map((item) =>
    isRichTextZibReferenceItem(item) ? { ...item, textOfDeletedZib: [richTextToString([item])] } : item,
  );
}
