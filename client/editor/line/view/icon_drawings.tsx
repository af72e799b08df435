/*
 * Maps three kinds of icon items to React drawings made by one helper. Two kinds have a fixed
 * icon; the third looks its icon up by the name in the item, so an icon has to be in the list
 * below before a text can name it.
 */
import { RichTextElementKind } from "#client/records/rich_text.ts";
import {
  CardsIcon,
  CheckIcon,
  PlusIcon,
  PortalOneIcon,
  ReferenceIcon,
  SixDotIcon,
  TagIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import type { ItemDrawings } from "../needs.ts";
import { drawWithReact } from "./react_drawing.tsx";

/** Those that texts of the application's own guides may name. */
const iconsByName = new Map(
  [CardsIcon, CheckIcon, PlusIcon, PortalOneIcon, ReferenceIcon, SixDotIcon, TagIcon].map((icon) => [
    icon.iconName,
    icon,
  ]),
);

/**
 * A name that is not in the map arrives as undefined, and then nothing is drawn.
 */
const draw = (Shown: Icon | undefined, size = "14px") =>
  Shown && <Shown className="inline align-[-0.1em]" style={{ width: size, height: size }} />;

/** Icons that stand in a text like letters. */
export const iconDrawings: ItemDrawings = {
  [RichTextElementKind.FLASHCARD_ICON]: drawWithReact(({ size }) => draw(CardsIcon, size)),
  [RichTextElementKind.ADD_ICON]: drawWithReact(({ size }) => draw(PlusIcon, size)),
  [RichTextElementKind.DYNAMIC_ICON]: drawWithReact(({ icon, size }) => draw(iconsByName.get(icon), size)),
};
