import type { DatabaseInMemory } from "../sqlite/sqlite_file.ts";
import type { AnkiNoteType } from "./records.ts";

/** Stands between an answer and its details, where Anki shows nothing of it. */
export const DETAILS = "<!--details-->";
/** Packages that exist have them around the names of documents alone. */
const [BEGIN, END] = ["<!--document-->", "<!--/document-->"];
const partsForAnki = new RegExp(`${BEGIN}.*?${END}`, "gs");

/** What a question needs there, such as the document in which it stands. Here it would be in its words. */
export const onlyForAnki = (html: string): string => html && BEGIN + html + END;

export const fieldsOfNote = (fields: string): string[] =>
  fields.replace(partsForAnki, "").replace(DETAILS, "\x1f").split("\x1f");

/** Our own packages have a note for each card, and say in its data which note here it belongs to. */
const isPart = `data LIKE '{"of":%'`;

/** A question without its counterpart stays as it is, since it shows no more than its own half. */
const joining = `
  CREATE TABLE part (id integer PRIMARY KEY, ord integer, text text, first integer, least integer);
  INSERT INTO part
    SELECT id, ord, text, first_value(id) OVER one, first_value(ord) OVER one
    FROM (SELECT id, data ->> '$.of' AS of, data ->> '$.ord' AS ord, data ->> '$.text' AS text FROM notes WHERE ${isPart})
    WINDOW one AS (PARTITION BY of ORDER BY ord);
  DELETE FROM part WHERE text IS NULL AND least != 0;
  UPDATE cards SET (nid, ord) = (SELECT first, ord FROM part WHERE id = cards.nid) WHERE nid IN (SELECT id FROM part);
  UPDATE notes SET mid = mid + 1, flds = (SELECT text FROM part WHERE id = notes.id)
    WHERE id IN (SELECT id FROM part WHERE id = first AND text IS NOT NULL);
  DELETE FROM notes WHERE id IN (SELECT id FROM part WHERE id != first);
`;

/** Makes one note of the parts of each. Answers whether the package is one of ours. */
export async function joinParts(database: DatabaseInMemory): Promise<boolean> {
  const found = await database.all(`SELECT 1 FROM notes WHERE ${isPart} OR instr(flds, '${DETAILS}') LIMIT 1`);
  if (found.length > 0) await database.run(joining);
  return found.length > 0;
}

/** What the joined notes are: asked both ways, or texts with clozes. */
export function typesOfJoined({ id, name, fieldNames }: AnkiNoteType): AnkiNoteType[] {
  const [front, back] = fieldNames.map((field) => `{{${field}}}`) as [string, string];
  const cloze = "{{cloze:Text}}";
  const details = "{{Details}}";
  return [
    {
      id,
      name,
      isClozeModel: false,
      fieldNames: [...fieldNames, "Details"],
      templateData: [
        { front, back: back + details },
        { front: back, back: front + details },
      ],
    },
    {
      id: String(Number(id) + 1),
      name: `${name} (cloze)`,
      isClozeModel: true,
      fieldNames: ["Text", "Details"],
      templateData: [{ front: cloze, back: cloze + details }],
    },
  ];
}
