// Notes the moment "end" through the helper in tools.js.
note('end');
