/** All tests run at once; what passes stays in its order. */
export async function filterAsync<T>(items: readonly T[], test: (item: T) => Promise<unknown>): Promise<T[]> {
  const results = await Promise.all(items.map((item) => test(item)));
  return items.filter((_, index) => results[index]);
}
