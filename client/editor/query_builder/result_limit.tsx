/*
 * Tells the reader that a search has reached its maximum number of results, and works out whether
 * it has. The notice can be used as a React component or be mounted into a plain element. The
 * check is separate, so callers decide for themselves when to show the notice.
 */
import type { ReactElement } from "react";
import { mountView } from "#client/editor/line/view/react_drawing.tsx";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { RouteLink } from "#client/ui/controls/route_link.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";

interface ResultLimitProps {
  limit: number;
  /** Of the outline around it. */
  rootId: string;
}

/** What a search says that lists as many notes as it may. */
export function ResultLimit({ limit, rootId }: ResultLimitProps): ReactElement {
  const usesCards = useReactive(() => editingSettings.enableFlashcardFeatures.get(), [], "usesCards");
  // Called with the words between the cardTableLink tags of the translated sentence, so each
  // language decides which words form the link.
  const cardTableLink = (text: string) => (
    <RouteLink key="cards" routeName="Flashcards.deck" parameters={{ id: rootId }}>
      {text}
    </RouteLink>
  );
  return (
    <>
      {translate(
        "Notice: You're viewing the maximum limit of {{limit, number}} results. Some items may not be displayed. To find specific entries, please refine your search criteria or use filters.",
        { limit },
      )}
      {usesCards && (
        <div className="mt-3">
          {translate("If you're viewing cards, you can use the <cardTableLink>Card Table</cardTableLink>.", {
            cardTableLink,
          })}
        </div>
      )}
    </>
  );
}

/** For elements that React doesn't draw. */
export function mountResultLimit(element: HTMLElement) {
  const { show, remove } = mountView(element);
  // Passing undefined draws nothing but keeps the view mounted for a later limit; remove ends it.
  return { show: (limit: ResultLimitProps | undefined): void => show(limit && <ResultLimit {...limit} />), remove };
}

/** Reactive. Its results may stand in groups. */
export function listsAllItMay(portal: ZibObject): boolean {
  // Reaching the limit exactly counts as full, since nothing here tells whether more notes would
  // have followed.
  const limit = portal.getMaxSearchPortalResults();
  const rows = portal.directlyIncludedZibIds();
  if (!portal.canHaveTransientPortalChildren()) return rows.length >= limit;
  // With groups, the direct children are the groups themselves, so their contents are counted
  // instead: at a limit of 100, groups of 60 and 40 notes are full, although there are only two
  // rows.
  const sizes = portal.directlyIncludedZib().map((group) => group.directlyIncludedZibIds().length);
  return sizes.reduce((sum, size) => sum + size, 0) >= limit;
}
