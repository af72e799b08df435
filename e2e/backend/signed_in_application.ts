import { Application } from "../application.ts";
import type { TestBackend } from "./test_backend.ts";

/** An application with folders of its own that shows the knowledge base of the account "userA". Restart it with `options`. */
export async function startSignedInApplication(backend: TestBackend, url = backend.url, env = {}) {
  const options = { env: { ...env, KESSARO_BACKEND: url } };
  const application = await Application.start(options);
  const page = await application.window();
  await page.getByText("Write your first note").waitFor();
  const loaded = page.waitForEvent("load");
  await page.evaluate(
    ([signIn, id]) => {
      localStorage.setItem("signIn", signIn);
      sessionStorage.setItem("lastKnowledgeBaseId", id);
      location.reload();
    },
    [JSON.stringify(backend.addAccount("userA")), "userA"],
  );
  await loaded;
  // Nobody types before the window shows something.
  await page.waitForFunction(() => !("earlyKeys" in window));
  return { application, page, options };
}
