import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, test } from "vitest";
import { getTitleAtUrl, getTitleFromHTML, remapURL } from "./url_title.ts";

test.each([
  ['<title lang="en">One\nline</title><title>Two</title>', "One\nline"],
  ["<title>Q &amp;amp; A &#039;x&#x27; &eacute;</title>", "Q &amp; A 'x' &eacute;"],
])("%j", (html, title) => {
  expect(getTitleFromHTML(html)).toBe(title);
});

test("a page of nothing but titles that begin holds nobody up, however long it is", async () => {
  const server = createServer((_request, response) => {
    response.writeHead(200, { "content-type": "text/html" });
    // For ever, as long as somebody reads it.
    const write = (error?: Error | null) => error || response.write("<title".repeat(50_000), write);
    write();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  await expect.poll(() => getTitleAtUrl(address).catch(({ message }) => message)).toBe("Title not found");
  server.closeAllConnections();
  server.close();
});

test("a preprint is named by its abstract", () => {
  expect(remapURL("https://arxiv.org/pdf/1706.03762.pdf")).toBe("https://arxiv.org/abs/1706.03762");
  expect(remapURL("https://example.org/pdf/1.pdf")).toBe("https://example.org/pdf/1.pdf");
});

test.each([
  [200, "text/html; charset=iso-8859-1", "\xcft"],
  [200, "text/html; charset=unheard-of", "\ufffdt"],
  [404, "text/html", Error("Status 404")],
  [200, "application/pdf", Error("Invalid content-type")],
])("an answer with %d and %s", async (status, type, outcome) => {
  const server = createServer((_request, response) => {
    response.writeHead(status, { "content-type": type }).end(Buffer.from("<title>\xcft</title>", "latin1"));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  // A site has a second to answer. On a busy machine that can be too little.
  await expect.poll(() => getTitleAtUrl(address).catch((error) => error)).toEqual(outcome);
  server.close();
});
