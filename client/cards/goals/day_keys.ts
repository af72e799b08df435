/**
 * Counters and goals are kept by day and device, so that devices which practise at the same time never overwrite each
 * other. The keys are stored: never change their form.
 */

const SEPARATOR = "|";

/** All keys of a day begin with `makeNestedCounterKey(dateBucket, "")`. The sub-key is a device's id, or an exam deck's. */
export function makeNestedCounterKey(dateBucket: string, subKey: string): string {
  return `${dateBucket}${SEPARATOR}${subKey}`;
}

export function parseNestedCounterKey(key: string): { dateBucket: string; subKey: string } | undefined {
  const end = key.indexOf(SEPARATOR);
  return end > 0 ? { dateBucket: key.slice(0, end), subKey: key.slice(end + 1) } : undefined;
}
