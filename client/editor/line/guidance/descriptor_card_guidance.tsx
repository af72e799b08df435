/*
 * Draws a small panel that lists the steps to a descriptor card and ticks those the given
 * descriptor already fulfils. The step table holds the conditions, the component evaluates them
 * within useReactive, and the exported function renders it through a portal into the page body.
 * The function it returns empties the panel again.
 */
import type { ReactElement } from "react";
import { createPortal } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CheckIcon, DescriptorIcon } from "#client/ui/icons/icons.ts";

interface Step {
  /**
   * Goes through translate for display and is the React key of its row, so no two steps may share
   * it.
   */
  text: string;
  isDone(descriptor: ZibObject): boolean;
  /** There is no place for it before the descriptor has a back. */
  needsBack?: true;
}

/**
 * Steps 1 and 3 test the same thing and get their ticks together. An empty array is truthy, so a
 * back without items ticks step 5, while step 6 waits for a first item.
 */
const steps: readonly Step[] = [
  { text: "1. Name a concept", isDone: (zib) => zib.parentZib()?.type === ZibType.CONCEPT },
  { text: "2. Type :: and what it is", isDone: (zib) => Boolean(zib.parentZib()?.value) },
  { text: "3. Press Enter, then Tab", isDone: (zib) => zib.parentZib()?.type === ZibType.CONCEPT },
  { text: "4. Name one side of it, such as “purpose”", isDone: (zib) => zib.getKeyAsString().trim() !== "" },
  { text: "5. Type ;;", isDone: (zib) => Boolean(zib.value) },
  { text: "6. Type an answer", isDone: (zib) => Boolean(zib.value?.length), needsBack: true },
];

function DescriptorCardGuidance({ zib }: { zib: ZibObject }): ReactElement {
  // Without a back five rows show; once there is one, even an empty one, the sixth joins them.
  const shown = useReactive(
    () =>
      steps.filter(({ needsBack }) => !needsBack || zib.value).map(({ text, isDone }) => [text, isDone(zib)] as const),
    [zib],
    "DescriptorCardGuidance",
  );
  // Without a back the length is undefined, not 0, so nothing is suggested before step 5 is done.
  const isAnswerSuggested = useReactive(
    () =>
      zib.value?.length === 0 && zib.getDefinition() !== undefined && enableAIFeatures(AiFeature.TabFlashcardsInEditor),
    [zib],
    "isAnswerSuggested",
  );
  const title = translate("Descriptor Cards");
  // An open step keeps its check mark invisible instead of leaving it out, so the row holds its
  // layout when it is ticked.
  return (
    <div
      role="note"
      aria-label={title}
      className="pointer-events-none fixed right-4 bottom-20 z-40 animate-appear rounded-md p-3 text-ui shadow-50 zq-clr-background-elevated zq-clr-content-primary"
    >
      <h3 className="mb-1.5 flex items-center gap-1.5 font-semibold">
        <DescriptorIcon size={16} />
        {title}
      </h3>
      {shown.map(([text, isDone]) => (
        <p key={text} className={`flex items-center justify-between gap-3 ${isDone ? "zq-clr-content-tertiary" : ""}`}>
          {translate(text)}
          <CheckIcon size={14} className={isDone ? "zq-clr-content-success" : "invisible"} />
        </p>
      ))}
      {isAnswerSuggested && (
        <p className="mt-1.5 border-t pt-1.5">
          {translate("or")} {translate("Press “tab” to auto-fill definition")}
        </p>
      )}
    </div>
  );
}

/**
 * Made at the first call and kept, so a later call replaces the panel instead of adding a second.
 */
let root: Root | undefined;

/** In a corner of the window, where it takes neither keys nor clicks. Answers how to take it away. */
export function showDescriptorCardGuidance(zib: ZibObject): () => void {
  root ??= createRoot(document.createElement("div"));
  root.render(createPortal(<DescriptorCardGuidance zib={zib} />, document.body));
  // Rendering null removes the panel but keeps the root usable; an unmounted root could not render
  // again.
  return () => root?.render(null);
}
