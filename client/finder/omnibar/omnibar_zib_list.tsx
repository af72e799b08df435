/*
 * Shows the names of the first two notes of a list as small chips, followed by a count of the
 * rest. The names are read and shortened inside a reactive function, and nothing is rendered when
 * no name comes back.
 */
import type { HTMLAttributes, ReactElement } from "react";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";

interface OmnibarZibListProps extends HTMLAttributes<HTMLDivElement> {
  zibIds?: readonly string[];
}

/**
 * One shared array, so a missing `zibIds` is the same dependency at every render; a literal as the
 * default would be a new one each time.
 */
const none: readonly string[] = [];
const MOST_NAMED = 2;
const LONGEST_NAME = 30;

/** Which notes something is about to happen to. */
export function OmnibarZibList({ zibIds = none, className = "", ...rest }: OmnibarZibListProps): ReactElement | null {
  const names = useReactive(() => readNames(zibIds.slice(0, MOST_NAMED)), [zibIds], "OmnibarZibList");
  if (names.length === 0) return null;
  // Five ids give 3 more; one or two give a number below 1, and the count is left out.
  const moreCount = zibIds.length - MOST_NAMED;
  return (
    <div className={`flex gap-2 text-sm zq-clr-content-secondary ${className}`} {...rest}>
      {names.map((name, index) => (
        <span
          key={zibIds[index]}
          className={`max-w-[40ch] truncate rounded-sm zq-clr-background-secondary px-1.5 ${name ? "" : "zq-clr-content-tertiary"}`}
        >
          {name || translate("Untitled")}
        </span>
      ))}
      {moreCount > 0 && <span>{translate("{{moreCount, number}} more...", { moreCount })}</span>}
    </div>
  );
}

function readNames(zibIds: readonly string[]): string[] {
  // Spreading the string splits it by code points, so the cut can't halve a surrogate pair.
  return getZibCollection(currentKnowledgeBaseId())
    .findMany([...zibIds])
    .map((zib) => [...zib.getKeyAsString().trim()].slice(0, LONGEST_NAME).join(""));
}
