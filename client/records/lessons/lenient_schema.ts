import { z } from "zod";

/** A field that may be missing, and counts as missing when it has another form. */
export const orNothing = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined);

/** Without the entries that have another form. Something else than a list is an empty one. */
export const lenientListOf = <Schema extends z.ZodType>(entry: Schema) =>
  z
    .array(z.unknown())
    .catch([])
    .transform((entries) =>
      entries.flatMap((given) => {
        const read = entry.safeParse(given);
        return read.success ? [read.data] : [];
      }),
    );

/** The same for an object whose names are free. */
export const lenientMapOf = <Schema extends z.ZodType>(entry: Schema) =>
  z
    .record(z.string(), z.unknown())
    .catch({})
    .transform((entries): Readonly<Record<string, z.output<Schema> | undefined>> => {
      const read = Object.entries(entries).map(([name, given]) => [name, entry.safeParse(given)] as const);
      return Object.fromEntries(read.flatMap(([name, { success, data }]) => (success ? [[name, data]] : [])));
    });
