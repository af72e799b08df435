import { z } from "zod";

/*
 * Forms for what the administration of a backend answers. Its records are large, and parts of them come and go with its versions: what is
 * missing or no sense counts as not there, and the rest is shown.
 */

/** Entries of another form are left out. Anything but a list is an empty one. */
export const tolerantList = <T>(entry: z.ZodType<T>) =>
  z
    .array(z.unknown())
    .catch([])
    .transform((entries) => entries.map((each) => entry.safeParse(each)).flatMap(({ data }) => dataIn(data)));

/** The same for records from a name to a value. */
export const tolerantMap = <T>(value: z.ZodType<T>) =>
  z
    .record(z.string(), z.unknown())
    .catch({})
    .transform((entries) => {
      const read = Object.entries(entries).map(([name, each]) => [name, value.safeParse(each).data] as const);
      return Object.fromEntries(read.flatMap(([name, data]) => dataIn(data).map((each) => [name, each])));
    }) as unknown as z.ZodType<Record<string, T>>;

/** A refused value has no data. */
const dataIn = <T>(data: T | undefined): T[] => (data === undefined ? [] : [data]);

/** 0 for what is no number. */
export const count = z.number().catch(0);
export const countsByName = tolerantMap(z.number());
export const optionalNumber = z.number().optional().catch(undefined);
export const optionalText = z.string().optional().catch(undefined);
export const flag = z.boolean().catch(false);
