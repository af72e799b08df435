// `npm run test:kills`: the tests that kill the application, each of its processes and its downloads, with 40 kills each.
// `npm run test:kills -- 200` has that many.
process.env.KESSARO_TEST_KILLS = process.argv[2] ?? "40";
process.argv.splice(
  2,
  Infinity,
  "killed_application",
  "fire_processes",
  "database_server_dies",
  "killed_recording",
  "killed_work",
  "e2e/backend/exchange",
);
await import("./test.mjs");
