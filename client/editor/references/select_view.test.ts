/*
 * Checks against a running test server in which order the chosen options of a property are listed.
 */
import { afterAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const server = await TestServer.start();
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("chosen options stand in the order of the property, each once, and without those that are gone", async () => {
  await openModel(server);
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const { chosenOptions } = await import("./select_view.tsx");
  const [a, b, c] = [(await createZib())._id, (await createZib())._id, (await createZib())._id];
  // The value names a, gone, c, b and a again. The order given puts b and a first, "unchosen"
  // drops out as it is not in the value, and c follows as the rest.
  const cell = await createZib(undefined, { value: [a, "gone", c, b, a].map((_id) => ({ i: "q", _id })) });
  expect(chosenOptions(cell, [b, "unchosen", a]).map(({ _id }) => _id)).toEqual([b, a, c]);
});
