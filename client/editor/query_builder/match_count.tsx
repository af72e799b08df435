import { type ReactElement, useEffect, useState } from "react";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import type { SearchQuery } from "#client/records/search_query.ts";
import { translate } from "#client/runtime/translate.ts";
import { findMatches } from "#client/search/query/matching/matches.ts";
import { findsNotes, withoutBlanks } from "./query_edits.ts";

/** After a key, how long it waits for the next one. */
const PAUSE_MS = 250;
/** To count more, nearly all notes may have to be read. */
const MOST = 1000;

interface MatchCountProps {
  query: SearchQuery;
  knowledgeBaseId: string;
}

/** How many notes a query finds, while it is being built. */
export function MatchCount({ query, knowledgeBaseId }: MatchCountProps): ReactElement {
  const [count, setCount] = useState<number>();
  const canFind = findsNotes(query);
  useEffect(() => {
    if (!canFind) return;
    let isOutdated = false;
    const timer = setTimeout(() => {
      findMatches(knowledgeBaseId, withoutBlanks(query), { limit: MOST + 1 }).then(
        (found) => !isOutdated && setCount(found.length),
        captureException,
      );
    }, PAUSE_MS);
    return () => {
      isOutdated = true;
      clearTimeout(timer);
    };
  }, [query, knowledgeBaseId, canFind]);
  const text = !canFind
    ? translate("Say what to look for: a text, a tag or a reference")
    : count === 1
      ? translate("1 note")
      : count === undefined
        ? ""
        : count > MOST
          ? translate("More than {{count, number}} notes", { count: MOST })
          : translate("{{count, number}} notes", { count });
  return (
    <span role="status" data-test="Query Match Count">
      {text}
    </span>
  );
}
