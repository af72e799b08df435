// Starts the stand-in by hand, to try what needs a backend: `node e2e/backend/stand_in.mjs`. It lives until Ctrl+C.
import path from "node:path";
import { runnerImport } from "vite";

const { module } = await runnerImport(path.join(import.meta.dirname, "test_backend.ts"), { configFile: false });
const backend = await module.TestBackend.start();
const signIn = backend.addAccount("userA", { displayName: "Ada", experiments: ["Sep2026InteractiveLearn"] });

console.log(`The stand-in answers at ${backend.url}

Start the application:      KESSARO_BACKEND=${backend.url} npm start
Sign in, on its console:    localStorage.setItem("signIn", ${JSON.stringify(JSON.stringify(signIn))}); location.reload()

Let something go wrong:     curl ${backend.url}/stand_in/disturb -d '{"name":"latex_completion","kind":"silent"}'
See what was asked:         curl ${backend.url}/stand_in/calls`);
