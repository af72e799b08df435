const KEPT_COPIES = 4;

/**
 * Models can get stuck and write the same again and again. Of five or more copies in a row, four stay. Numbers stay as they are: they
 * repeat digits with reason.
 */
export function collapseRepeatedSubstrings(text: string, longestUnit = 10): string {
  let cleaned = text;
  for (let length = 1; length <= longestUnit; length++) {
    for (let at = 0; at < cleaned.length - length; at++) {
      const unit = cleaned.slice(at, at + length);
      const end = at + KEPT_COPIES * length;
      if (!cleaned.startsWith(unit, at + length) || !cleaned.startsWith(unit.repeat(KEPT_COPIES), at + length))
        continue;
      if (/\d/.test(unit)) continue;
      let next = end;
      while (cleaned.startsWith(unit, next)) next += length;
      cleaned = cleaned.slice(0, end) + cleaned.slice(next);
    }
  }
  return cleaned;
}
