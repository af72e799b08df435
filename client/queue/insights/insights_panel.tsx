/*
 * Shows what an AI says about one card: a spinner until the sections are chosen, then each section
 * as its text streams in, then chips for the remaining ones. The list in shown drives it all. The
 * AI's choice fills it once, and a click on a chip appends to it, which mounts another Section
 * that starts its own prompt.
 */
import { type ReactElement, useEffect, useState } from "react";
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { useAIPromptStream } from "#client/ui/hooks/use_ai_prompt_stream.ts";
import { PlusIcon } from "#client/ui/icons/icons.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import {
  chooseInsightSections,
  type InsightSection,
  type InsightTexts,
  insightSections,
  promptOfInsight,
  textOfInsight,
  titleOfInsight,
} from "./insight_sections.ts";

interface InsightsPanelProps {
  zib: ZibObject;
  texts: InsightTexts;
}

/** What an AI has to say about the card. It chooses what comes first, the user can have the rest too. */
export function InsightsPanel({ texts, zib }: InsightsPanelProps): ReactElement {
  // Undefined while the choice is being made. Once set it has at least one section, because
  // Explanation stands in for an empty choice.
  const [shown, setShown] = useState<readonly InsightSection[]>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each card
  useEffect(() => {
    const stop = new AbortController();
    // A failed choice becomes an empty list, so it ends in Explanation just like one without
    // ratings.
    const first = chooseInsightSections(texts, zib, stop.signal).catch((): InsightSection[] => []);
    void first.then((chosen) => {
      // After unmounting, the aborted call may still settle, through the catch as well, and must
      // not set any state.
      if (!stop.signal.aborted) setShown(chosen.length > 0 ? chosen : ["Explanation"]);
    });
    // The effect doesn't run again for other texts, so the panel has to be mounted anew for
    // another card, for example with a key.
    return () => stop.abort();
  }, []);
  if (!shown) return <Spinner size={18} />;
  return (
    <>
      {shown.map((section) => (
        <Section key={section} section={section} texts={texts} zib={zib} />
      ))}
      <AddInsightChips
        actions={insightSections.filter((section) => !shown.includes(section))}
        onAdd={(section) => setShown([...shown, section])}
      />
    </>
  );
}

/**
 * Keyed by its section in the panel, so adding one doesn't restart the prompts of the others.
 */
function Section({ section, texts, zib }: InsightsPanelProps & { section: InsightSection }): ReactElement {
  const { done, error, text } = useAIPromptStream({
    ...promptOfInsight(section, texts),
    about: [zib],
    shouldRun: true,
    errorHandlers: silentAiErrors,
  });
  // Can be empty although text has arrived, for instance while a key concept is still open. The
  // spinner therefore goes by this, and "nothing to add" waits until the stream is done.
  const said = textOfInsight(text);
  return (
    <section>
      <h3 className="mb-1 font-semibold text-ui zq-clr-content-secondary">{titleOfInsight(section)}</h3>
      {said && <ReplyView isGrowing={!done}>{said}</ReplyView>}
      {!said && !done && <Spinner size={16} />}
      {!said && done && (
        <p className="text-ui zq-clr-content-tertiary">
          {error ? translate("The AI could not be reached.") : translate("There is nothing to add.")}
        </p>
      )}
    </section>
  );
}

interface AddInsightChipsProps {
  /**
   * Those not shown yet, in the order of insightSections.
   */
  actions: readonly InsightSection[];
  onAdd(section: InsightSection): void;
}

function AddInsightChips({ actions, onAdd }: AddInsightChipsProps): ReactElement | null {
  // Once every section is shown, the heading goes along with the chips.
  if (actions.length === 0) return null;
  return (
    <div>
      <p className="mb-2 text-ui zq-clr-content-tertiary">{translate("Add an insight")}</p>
      <div className="flex flex-wrap gap-2">
        {actions.map((section) => (
          <button
            key={section}
            type="button"
            className="group flex h-7 items-center gap-0 rounded-full border px-3 text-ui transition-[gap] hover:gap-1.5 hover:zq-clr-border-accent"
            onClick={() => onAdd(section)}
          >
            <PlusIcon size={14} className="w-0 transition-[width] group-hover:w-3.5" />
            {titleOfInsight(section)}
          </button>
        ))}
      </div>
    </div>
  );
}
