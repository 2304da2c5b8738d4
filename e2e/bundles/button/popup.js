/**
 * Counts the clicks on the popup's button in its label.
 */
let count = 0;
const button = document.querySelector('button');
button.onclick = () => {
  button.textContent = `Count: ${++count}`;
};
