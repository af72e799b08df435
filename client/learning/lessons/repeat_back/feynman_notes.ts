import { dequal } from "dequal";
import { flushAllTextCaches } from "#client/editor/line/zib_text_cache.ts";
import { hasOnlyWords } from "#client/model/tables/list_cells.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { type FeynmanOutline, isBullet, isVisibleBullet, type OutlineBullet } from "./outline.ts";

const { KEY, LEARN_PDF_RESULT } = ZibFieldKeys;

interface Line {
  text: string;
  children: Line[];
}

/** The outline as notes: a line for each topic of which something was said. A mistake is written as the source has it. */
function linesOfOutline({ nodes, preparation }: Pick<FeynmanOutline, "nodes" | "preparation">): Line[] {
  const textOf = ({ mark, fix, text }: OutlineBullet) => (mark === "wrong" && fix ? fix : text);
  const visible = nodes.filter(isVisibleBullet);
  const titles = [
    ...(preparation?.topics ?? []).map(({ title }, i) => [i + 1, title] as const),
    [0, translate("Other")] as const,
  ];
  return titles.flatMap(([topic, title]) => {
    const ofTopic = visible.filter((bullet) => bullet.topic === topic);
    const isTop = ({ parent }: OutlineBullet) => !nodes.some((node) => node.id === parent && isBullet(node));
    const children = ofTopic.filter(isTop).map((bullet) => ({
      text: textOf(bullet),
      children: ofTopic
        .filter(({ parent }) => parent === bullet.id)
        .map((below) => ({ text: textOf(below), children: [] })),
    }));
    return children.length > 0 ? [{ text: title, children }] : [];
  });
}

/**
 * Writes the outline below the source. A second save takes the place of the first; what somebody has written or changed there stays,
 * behind the new lines. Answers what `FeynmanOutline.notes` keeps.
 */
export async function saveFeynmanNotes(
  source: ZibObject,
  title: string,
  outline: FeynmanOutline,
): Promise<NonNullable<FeynmanOutline["notes"]>> {
  // What somebody types there at this moment is theirs too.
  await flushAllTextCaches();
  return writeGuarantee("saveFeynmanNotes", async () => {
    const before = await getZibCollection(source.owner).findOneAsync(outline.notes?.zibId);
    if (before) {
      for (const child of await before.childrenZibAsync()) await removeUntouched(child, outline.notes!.texts);
    }
    const notes = before ?? (await createChildZib(source, { [KEY]: [title], [LEARN_PDF_RESULT]: true }));
    if (!before) await notes.setFontSize("H2");
    const texts: Record<string, string> = {};
    const write = async (parent: ZibObject, lines: readonly Line[]) => {
      for (const [position, { text, children }] of lines.entries()) {
        const line = await createChildZib(parent, { [KEY]: [text] }, position);
        texts[line._id] = text;
        await write(line, children);
      }
    };
    await write(notes, linesOfOutline(outline));
    // Whoever takes back a save has the lines of the one before it again.
    return { zibId: notes._id, texts: { ...outline.notes?.texts, ...texts } };
  });
}

/** Answers whether the line is gone. One that somebody has made more of, or with something of their own below it, stays. */
async function removeUntouched(zib: ZibObject, texts: Readonly<Record<string, string>>): Promise<boolean> {
  const gone = [];
  for (const child of await zib.childrenZibAsync()) gone.push(await removeUntouched(child, texts));
  // A cloze or a picture reads like the words themselves.
  const isAsWritten = dequal(zib.key, [texts[zib._id]]) && hasOnlyWords(zib);
  if (gone.includes(false) || !isAsWritten) return false;
  return zib.remove(RemoveReason.FEYNMAN_NOTES_REPLACED);
}
