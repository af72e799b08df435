/** The 32-bit form with seed 0, of the text in UTF-8. Stored keys hold it: never change it. */
export function murmurHash3(text: string): number {
  const rotate = (bits: number, by: number) => (bits << by) | (bits >>> (32 - by));
  const bytes = new TextEncoder().encode(text);
  let hash = 0;
  for (let at = 0; at < bytes.length; at += 4) {
    let block = 0;
    for (let i = Math.min(4, bytes.length - at) - 1; i >= 0; i--) block = (block << 8) | bytes[at + i]!;
    hash ^= Math.imul(rotate(Math.imul(block, 0xcc9e2d51), 15), 0x1b873593);
    if (at + 4 <= bytes.length) hash = (Math.imul(rotate(hash, 13), 5) + 0xe6546b64) | 0;
  }
  hash ^= bytes.length;
  hash = Math.imul(hash ^ (hash >>> 16), 0x85ebca6b);
  hash = Math.imul(hash ^ (hash >>> 13), 0xc2b2ae35);
  return (hash ^ (hash >>> 16)) >>> 0;
}
