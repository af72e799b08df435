import { translate } from "#client/runtime/translate.ts";
import type { ZibObject } from "./zib_object.ts";

/** For lists and sentences, in which every note needs a name, also one that is gone. Reactive. */
export const titleOrUntitled = (zib: ZibObject | undefined): string =>
  zib?.getKeyAsString().trim() || translate("Untitled");
