/*
 * Turns the citation numbers of a statement into small buttons, each with a tooltip that quotes
 * the source and a click that opens it. The numbers are picked out of a string and looked up in
 * the conversation, then the cited document and line are resolved to notes, from which the tooltip
 * and the click handler both work.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { AgentConversation } from "../controller/agent_conversation.ts";
import type { AIAgentCitation } from "../controller/citations.ts";
import { sourceWords } from "../needs.ts";
import { useNoteName } from "./note_link.tsx";

/** Where a statement comes from. A number that stands for nothing is not shown. */
export function CitationNumbers(props: { conversation: AgentConversation; numbers: string }): ReactElement {
  const { conversation, numbers } = props;
  // For "3, 5, 3" the match gives three strings and the Set keeps "3" and "5" in the order they
  // first appear, which also keeps the React keys unique. Without digits match returns null, and a
  // Set made of null is empty.
  return (
    <>
      {[...new Set(numbers.match(/\d+/g))].map((number) => {
        const citation = conversation.findCitation(number);
        return citation && <Citation key={number} {...{ conversation, number, citation }} />;
      })}
    </>
  );
}

interface CitationProps {
  conversation: AgentConversation;
  number: string;
  citation: AIAgentCitation;
}

function Citation({ conversation, number, citation }: CitationProps): ReactElement {
  const { zib: source, name } = useNoteName(conversation.zibIdOf(citation.documentNumber));
  // The line is optional, but hooks must run on every render, so the second name lookup is made
  // with a default as well.
  const { lineNumber = "", sentence, page } = citation;
  const { zib: line } = useNoteName(conversation.zibIdOf(lineNumber));
  // Runs again when the source turns up or the page changes. Until it has a result, placeOf falls
  // back on the page number.
  const time = useAsync(async () => source && page && sourceWords().nameOfPlace(source, page), [source, page]);
  const show = () => {
    if (!source) return;
    // Without a page the cited line is opened, or the whole document if no note is found for that
    // line. Either way a promise comes back, so one catch reports a rejection of both.
    const shown =
      page === undefined ? (line ?? source).goToZib() : sourceWords().show(source, page, sentence, citation);
    shown.catch(() => toast.error(translate("This page could not be opened.")));
  };
  return (
    <Tooltip
      label={
        <span>
          {sentence}
          <span className="mt-1 block opacity-75">{placeOf(name, page, time)}</span>
        </span>
      }
    >
      <button
        type="button"
        data-citation
        aria-label={translate("Source {{number}}", { number })}
        className="mx-0.5 rounded-[5px] px-1.5 align-[1px] text-[11px] zq-clr-background-accent zq-clr-content-accent"
        onClick={show}
      >
        {number}
      </button>
    </Tooltip>
  );
}

/**
 * The name "Biology" with page 4 and the time "1:05" gives "Biology, 1:05". Without the time it
 * names page 4, and without a page it is "Biology" alone.
 */
function placeOf(name: string, page?: number, time?: string | number): string {
  if (time) return `${name}, ${time}`;
  return page === undefined ? name : translate("{{name}}, page {{page}}", { name, page });
}
