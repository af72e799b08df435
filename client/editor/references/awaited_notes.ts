/** Notes that texts refer to already while they are being found or made, with the words that stand for them. */
export const awaitedNotes = new Map<string, string>();
