/*
 * Shows the conditions of a portal's filter as a row of chips and takes single ones away. The
 * stored filter is read reactively and turned into a group, each member of which becomes one text.
 * A member's position links its chip to the condition that its cross removes. A removal writes the
 * rest back and runs the portal's query again.
 */
import type { ReactElement } from "react";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import { wordsOfCondition } from "./filter_words.ts";
import { filterOfPortal, textOfFilter } from "./portal_query.ts";
import { asGroup, type QueryGroup, withoutMember } from "./query_edits.ts";

interface PortalFilterProps {
  portal: ZibObject;
  readOnly: boolean;
}

/** By what a table is filtered that is shown as a list. A cross takes one condition away, for the table too. */
export function PortalFilter({ portal, readOnly }: PortalFilterProps): ReactElement {
  const filter = useReactive(() => filterOfPortal(portal.refind() ?? portal), [portal], "filterOfSearchPortal");
  const texts = useReactive(() => wordsOfFilter(portal, filter && asGroup(filter)), [portal, filter], "wordsOfFilter");
  const remove = async (index: number) => {
    // Crosses exist only where there is a filter, so the assertion holds. asGroup gives the same
    // members as for the texts: an "Or" at the root counts as one, so its single cross takes away
    // all alternatives.
    const rest = withoutMember(asGroup(filter!), index);
    // Written first, so that the forced run already uses the shorter filter.
    await writeGuarantee("setSearchFilter", () => portal.setSearchFilter(textOfFilter(rest)));
    await portal.runSearchPortalQuery({ forceRun: true });
  };
  return (
    <>
      {texts.map((text, index) => (
        <span
          // biome-ignore lint/suspicious/noArrayIndexKey: several may have the same words
          key={index}
          title={text}
          className="flex h-6 max-w-65 min-w-12 shrink items-center rounded-md pl-2 text-xs zq-clr-background-accent zq-clr-content-accent"
        >
          <span className="truncate">{text}</span>
          {!readOnly && (
            <IconButton icon={CloseIcon} size="small" label={translate("Remove")} onClick={() => void remove(index)} />
          )}
        </span>
      ))}
    </>
  );
}

/** Reactive. */
function wordsOfFilter(portal: ZibObject, filter: QueryGroup | undefined): string[] {
  const tagId = portal.getTagForSearchPortal()?._id;
  // The portal's own tag, or a slot without a key, goes by its column name, other notes by their
  // key. One that is not found has no name.
  const nameOf = (zibId: string) => {
    const zib = getZibCollection(portal.owner).findOne(zibId);
    return zib && (zibId === tagId || (zib.getIsSlot() && !zib.key?.length))
      ? richTextToString(zib.getColumnDisplayName())
      : zib?.getKeyAsString();
  };
  return (filter?.exps ?? []).map((each) => wordsOfCondition(each, nameOf) ?? translate("More conditions"));
}
