/** How many letters have to be changed, added or taken away. Gives up, with a larger number, once they are more than `most`. */
export function editDistance(a: string, b: string, most = Number.POSITIVE_INFINITY): number {
  if (Math.abs(a.length - b.length) > most) return Number.POSITIVE_INFINITY;
  let before = Array.from({ length: b.length + 1 }, (_, i) => i);
  for (let i = 1; i <= a.length; i++) {
    const row = [i];
    let least = i;
    for (let j = 1; j <= b.length; j++) {
      const changed = before[j - 1]! + (a[i - 1] === b[j - 1] ? 0 : 1);
      const distance = Math.min(changed, before[j]! + 1, row[j - 1]! + 1);
      row.push(distance);
      if (distance < least) least = distance;
    }
    if (least > most) return Number.POSITIVE_INFINITY;
    before = row;
  }
  return before[b.length]!;
}
