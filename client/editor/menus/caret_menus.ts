import type { SearchHit } from "#client/search/search_hits.ts";
import type { InlineLookup, LookupPopup } from "../line/inline_lookup.ts";
import type { HierarchyEditorTreeController } from "../outline/controller.ts";
import { addTag, insertPortal, insertReference } from "./note_choices.ts";
import { NoteMenu } from "./note_menu.ts";
import { SlashMenu } from "./slash_menu.ts";
import { TitleSearch } from "./title_search.ts";

export interface CaretMenuOptions {
  outline: HierarchyEditorTreeController;
  lookup: InlineLookup;
}

/** Nothing for characters that mean nothing yet. */
export function menuFor(
  trigger: string,
  triggers: { reference: string; tag: string },
  options: CaretMenuOptions,
): LookupPopup | undefined {
  if (trigger.startsWith("/")) return new SlashMenu(options);
  const choose =
    trigger === triggers.reference.repeat(2)
      ? insertReference
      : trigger === triggers.tag.repeat(2)
        ? addTag
        : trigger === "(("
          ? insertPortal
          : undefined;
  if (!choose) return undefined;
  return new NoteMenu({
    lookup: options.lookup,
    search: new TitleSearch(),
    choose: (hit: SearchHit) => choose(options, hit),
  });
}
