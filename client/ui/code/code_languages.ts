/** As the fences of Markdown name them. */
export const CODE_LANGUAGES: readonly string[] = [
  ...["bash", "c", "cpp", "csharp", "css", "dart", "go", "haskell", "html", "java", "javascript", "json", "julia"],
  ...["kotlin", "latex", "lua", "markdown", "matlab", "php", "python", "r", "ruby", "rust", "scala", "sql", "swift"],
  ...["typescript", "xml", "yaml"],
];

const otherNames: Readonly<Record<string, readonly string[]>> = {
  bash: ["sh", "shell", "shellscript", "zsh"],
  cpp: ["c++"],
  csharp: ["c#", "cs"],
  javascript: ["js", "jsx", "javascriptreact"],
  latex: ["tex"],
  markdown: ["md"],
  python: ["py"],
  ruby: ["rb"],
  rust: ["rs"],
  typescript: ["ts", "tsx", "typescriptreact"],
  yaml: ["yml"],
};

/** Our name of the language that another program names; nothing for one that is not known. */
export function codeLanguageOf(name: string): string | undefined {
  const given = name.toLowerCase();
  return CODE_LANGUAGES.find((language) => language === given || otherNames[language]?.includes(given));
}
