import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { Icon } from "../icons/make_icon.tsx";

/** A document that is no outline at first, such as a drawing. The menu of what can be begun offers it. */
export interface NewDocumentKind {
  getLabel(): string;
  icon: Icon;
  /** Nothing when the person changed their mind, or when it asks first and then opens the document itself. It stands in the folder, if any. */
  create(folder?: ZibObject): Promise<ZibObject | undefined>;
}

const kinds: NewDocumentKind[] = [];

export const newDocumentKinds = {
  add: (kind: NewDocumentKind): void => void kinds.push(kind),
  all: (): readonly NewDocumentKind[] => kinds,
};
