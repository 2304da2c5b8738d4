/** Calls what is named like "storage.local.get". A refusal is an error that can be caught. */
// biome-ignore lint/correctness/noUnusedVariables: for the scripts after it
async function call({ path, args }) {
  try {
    const [member, ...way] = path.split('.').reverse();
    const owner = way.reverse().reduce((object, name) => object[name], chrome);
    return { value: await owner[member](...args) };
  } catch (error) {
    return { error: error.message };
  }
}
