import { translate } from "#client/runtime/translate.ts";
import type { ZibObject } from "./zib_object.ts";

/** For lists and sentences, in which every note needs a name. Reactive. */
export const titleOrUntitled = (zib: ZibObject): string => zib.getKeyAsString().trim() || translate("Untitled");
