import type { ReactElement } from "react";
import { isShared } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";

/** Paper and files are often made for others, who get everything that stands in the document. */
export function PrivateNotesHint({ document }: { document: ZibObject }): ReactElement | null {
  const numOfPrivateZibs = useAsync(() => document.getNumberOfPrivateChildrenAsync(), [document]);
  return numOfPrivateZibs && isShared(document) ? (
    <p className="zq-clr-content-secondary" data-test="private-notes-hint">
      {numOfPrivateZibs === 1
        ? translate("A private note comes along.")
        : translate("{{numOfPrivateZibs, number}} private notes come along.", { numOfPrivateZibs })}
    </p>
  ) : null;
}
