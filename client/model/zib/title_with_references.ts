import { translate } from "#client/runtime/translate.ts";
import type { ZibObject } from "./zib_object.ts";

/** As `titleOrUntitled`; it also loads the notes that the title refers to. */
export const titleOrUntitledAsyncReactive = (zib: ZibObject | undefined): string =>
  zib?.getKeyAsStringAsyncReactive().trim() || translate("Untitled");
