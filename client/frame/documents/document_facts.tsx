/*
 * Draws the line of small facts under a title: the documents above, the aliases, the references
 * and the cards. Each part gets only the `zibId`, reads its own data and returns null when it has
 * nothing to say, so the parts come and go independently. Those that can be pressed share the
 * `Fact` button; the card count is plain text.
 */
import type { MouseEvent, ReactElement, ReactNode } from "react";
import { backlinkIds } from "#client/editor/backlinks/backlink_notes.ts";
import { showBacklinks } from "#client/editor/backlinks/backlinks.tsx";
import { editAliases, nameOf } from "#client/editor/references/alias_popup.tsx";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronRightIcon, LayersIcon, LinkSourceIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { useCardCounts } from "./card_counts.ts";
import { findZib, iconOf, openDocument, titleOf, useZib } from "./documents.ts";

/** The quiet line under the title: where the document stands, and who refers to it. */
export function DocumentFacts({ zibId }: { zibId: string }): ReactElement {
  // The minimum height holds the line open while no part has anything to show, so the outline
  // below doesn't move when the first fact appears.
  return (
    <div className="mt-1.5 mb-[22px] flex min-h-6 flex-wrap items-center gap-x-3.5 text-ui zq-clr-content-tertiary">
      <PlacesAbove zibId={zibId} />
      <Aliases zibId={zibId} />
      <References zibId={zibId} />
      <CardFact zibId={zibId} />
    </div>
  );
}

/**
 * Only the first place carries its icon, and a chevron stands before each later one, so two places
 * read as icon, A, chevron, B.
 */
function PlacesAbove({ zibId }: { zibId: string }): ReactElement | null {
  const places = useReactive(() => placesAbove(zibId), [zibId], "placesAbove");
  if (places.length === 0) return null;
  return (
    <nav aria-label={translate("Where it stands")} className="flex min-w-0 items-center gap-1">
      {places.map((zib, i) => (
        <span key={zib._id} className="flex min-w-0 items-center gap-1">
          {i > 0 && <ChevronRightIcon size={12} />}
          <Fact icon={i === 0 ? iconOf(zib) : undefined} onClick={() => openDocument(zib)}>
            {titleOf(zib)}
          </Fact>
        </span>
      ))}
    </nav>
  );
}

/** Zibs that stand for a powerup only hold things together behind the scenes. */
function placesAbove(zibId: string): ZibObject[] {
  const path = findZib(zibId)?.getAncestorsAsyncReactive() ?? [];
  // The last entry of the path is cut off before powerups are filtered out. From [A, P, B, C] with
  // P a powerup, the slice leaves [A, P, B] and the filter [A, B]. The other way round, a powerup
  // at the end would cost a real place.
  return path.slice(0, -1).filter((zib) => !zib.isPowerup());
}

/** The other names of the document. */
function Aliases({ zibId }: { zibId: string }): ReactElement | null {
  // Joined inside the reactive function, because equal strings compare as equal where a new array
  // would differ at each run.
  const names = useReactive(() => (findZib(zibId)?.getAliases() ?? []).map(nameOf).join(", "), [zibId], "aliases");
  const zib = useZib(zibId);
  // Empty text stands for no aliases as well as for a zib that isn't found. The second half makes
  // sure `editAliases` gets a zib.
  if (!names || !zib) return null;
  return <Fact onClick={({ currentTarget }) => editAliases(zib, currentTarget)}>{names}</Fact>;
}

function References({ zibId }: { zibId: string }): ReactElement | null {
  // `findZib` may find nothing, and its answer is passed on unchecked, so `backlinkIds` has to
  // accept that.
  const count = useReactive(() => backlinkIds(findZib(zibId)).length, [zibId], "references");
  if (count === 0) return null;
  return (
    <Fact icon={LinkSourceIcon} onClick={({ currentTarget }) => showBacklinks(currentTarget)}>
      {count === 1 ? translate("1 reference") : translate("{{count, number}} references", { count })}
    </Fact>
  );
}

function CardFact({ zibId }: { zibId: string }): ReactElement | null {
  // `all` decides whether the fact is there, `due` only adds to it: 8 cards with 3 due give "8
  // cards, 3 due", and with none due just "8 cards".
  const { all, due } = useCardCounts(useZib(zibId));
  if (all === 0) return null;
  const count = all === 1 ? translate("1 card") : translate("{{count, number}} cards", { count: all });
  return (
    <span className="flex items-center gap-1.5">
      <LayersIcon size={14} />
      {due > 0 ? translate("{{count}}, {{due, number}} due", { count, due }) : count}
    </span>
  );
}

interface FactProps {
  icon?: Icon;
  /**
   * The event is passed along because the aliases and the references hand its `currentTarget`, the
   * pressed button, to what they open.
   */
  onClick(event: MouseEvent<HTMLElement>): void;
  children: ReactNode;
}

/**
 * `icon` gets a capital name because JSX takes a lower-case tag for an HTML element.
 */
function Fact({ icon: FactIcon, onClick, children }: FactProps): ReactElement {
  return (
    <button
      type="button"
      className="flex min-w-0 items-center gap-1.5 rounded-xs transition-colors hover:zq-clr-content-primary"
      onClick={onClick}
    >
      {FactIcon && <FactIcon size={14} />}
      <span className="truncate">{children}</span>
    </button>
  );
}
