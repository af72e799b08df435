/**
 * Mends that are needed again and again. A script runs in the window of the user who starts the ticket, with what stands in
 * `client/start/console_globals.ts`.
 */
export const supportScripts: readonly { label: string; js: string }[] = [
  // It loads all windows anew.
  { label: "Rebuild the graph index", js: "await rebuildTinyGraph();" },
  {
    label: "Upgrade what stands in the sidebar again",
    js: `const parent = await findExistingZibForPowerup("s");
for (const zib of (await parent?.childrenZibAsync()) ?? []) {
  await writeGuarantee("fix", async () => {
    await zib.update({ v: undefined });
    await upgradeZib(zib);
  });
}`,
  },
  {
    label: "Tick off all custom CSS",
    js: `const parent = await findExistingZibForPowerup("c");
const zibs = (await parent?.childrenZibAsync()) ?? [];
await writeGuarantee("fix", async () => {
  for (const zib of zibs) await zib.setIsTodo(true);
});
await flushAllBackgroundJobs("test");
await writeGuarantee("fix", async () => {
  for (const zib of zibs) await zib.setTodoStatus("Finished");
});`,
  },
  {
    label: "Count what was not sent yet",
    js: `const notes = Zib(CURRENT_KNOWLEDGE_BASE);
const updated = numUnsyncedChanges(notes.collectionName);
console.log("Total", updated + numUnsyncedChanges("cards"));
console.log("Deleted", await notes.DatabaseDeletedStore.count());
console.log("Updated", updated);`,
  },
  {
    // From noon: a day of the calendar may have 23 or 25 hours.
    label: "Restore the streak",
    js: `await UserDataStoreUtils.waitUntilLoaded();
const { dailyDontBreakTheChainNested: chain } = UserDataStore;
await writeGuarantee("fixStreak", async () => {
  const today = new Date();
  for (let i = 0; i < 190; i++) {
    const day = new Date(today.getFullYear(), today.getMonth(), today.getDate() - i, 12).toDateString();
    if (!chain.getNested(day)) await chain.setNested(day, true);
  }
});
alert("Restored streak.");`,
  },
];
