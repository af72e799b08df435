/*
 * Shows a button that flips one stored flag of a document and takes its icon and label from that
 * flag. It is transparent until it is focused or an ancestor with the class group/heading is
 * hovered, so the caller has to supply that class.
 */
import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { PinIcon, PinOffIcon } from "#client/ui/icons/icons.ts";

/** Keeps the open ones of a document in sight above its lines. */
export function PinButton({ document }: { document: ZibObject }): ReactElement {
  const { PINNED_TODOS_PANEL } = ZibFieldKeys;
  // Only a stored true counts: a field never written reads as not pinned, and the first click
  // writes true.
  const isPinned = useReactive(() => document.refind()?.[PINNED_TODOS_PANEL] === true, [document], "isPinned");
  return (
    <IconButton
      icon={isPinned ? PinOffIcon : PinIcon}
      label={isPinned ? translate("Don't show above the document") : translate("Show above the document")}
      className="-my-1 opacity-0 focus-visible:opacity-100 group-hover/heading:opacity-100"
      onClick={() => void document.update({ [PINNED_TODOS_PANEL]: !isPinned })}
    />
  );
}
