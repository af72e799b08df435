/*
 * Draws the tags of a field as a row of chips. The field gives only ids; the names come from the
 * texts of the zibs with those ids, which an effect asks for and a reactive read picks up.
 * Removing a tag hands a shorter list to setTags, and the chip goes once the field passes that
 * list back.
 */
import { type ReactElement, useEffect } from "react";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { zibTexts } from "#client/model/rich_text/zib_texts.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CloseIcon } from "#client/ui/icons/icons.ts";

/** For a field that keeps tags beside its text. */
export interface TaggedField {
  tags?: readonly string[];
  setTags?(tags: readonly string[]): void;
  onTagsModified?(): void;
  /** Shows what has the tag, by a click on it. */
  filterDocumentByTag?(tagId: string): void;
}

/**
 * One shared array: a new default in each render would count as changed tags and run the effect
 * below again.
 */
const none: readonly string[] = [];

/** The tags of a field, each with a way to take it off. Nothing for a field without any. */
export function TagBar({
  tags = none,
  setTags,
  onTagsModified,
  filterDocumentByTag,
}: TaggedField): ReactElement | null {
  // Each id is read as a text of one reference. The order is kept, so names[index] belongs to
  // tags[index].
  const names = useReactive(
    () => tags.map((_id) => richTextToString([{ i: RichTextElementKind.ZIB, _id }])),
    [tags],
    "TagBar",
  );
  useEffect(() => void zibTexts().load([...tags], currentKnowledgeBaseId()), [tags]);
  // Stands after the hooks, because React needs the same hooks in each render, also when the last
  // tag goes.
  if (tags.length === 0) return null;
  const remove = (tagId: string) => {
    // Makes a new array: without b, [a, b, c] becomes [a, c], and the list of the field stays as
    // it was.
    setTags?.(tags.filter((id) => id !== tagId));
    onTagsModified?.();
  };
  return (
    <div className="hierarchy-editor__tag-bar flex h-[1lh] items-center gap-1 overflow-x-auto">
      {tags.map((id, index) => (
        <span
          key={id}
          className="flex shrink-0 items-center gap-1 rounded-sm zq-clr-background-accent px-1.5 text-sm zq-clr-content-accent"
        >
          {filterDocumentByTag ? (
            <button type="button" onClick={() => filterDocumentByTag(id)}>
              {names[index]}
            </button>
          ) : (
            names[index]
          )}
          <button
            type="button"
            aria-label={translate("Remove “{{name}}”", { name: names[index] })}
            onClick={() => remove(id)}
          >
            <CloseIcon size={12} />
          </button>
        </span>
      ))}
    </div>
  );
}
